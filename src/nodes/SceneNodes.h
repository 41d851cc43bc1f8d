#pragma once

#include <memory>

#include "platform/text/Font.h"
#include "scene/Scene2D.h"

namespace Plotvane {

/// Makes the descriptions of all kinds of nodes known to story files. A new kind of node joins the list in
/// SceneNodes.cpp.
void RegisterNodeDescriptions(RecordTypes& types);

/// A scene that can show every kind of node. `media` loads its pictures; without a font it shows no texts,
/// without players no videos. All must outlive it.
std::shared_ptr<Scene2D> CreateScene2D(Engine& engine, Media& media, std::shared_ptr<const Font> font,
                                       Random& random, VideoPlayers* videos = nullptr);

}  // namespace Plotvane
