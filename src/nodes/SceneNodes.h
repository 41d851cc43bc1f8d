#pragma once

#include <memory>

#include "platform/text/Font.h"
#include "scene/Scene2D.h"

namespace Plotvane {

/// Registers the descriptions of all types of nodes, so that story files can contain them. Add new types of
/// nodes to the list in SceneNodes.cpp.
void RegisterNodeDescriptions(RecordTypes& types);

/// Creates a scene that supports all types of nodes. If `font` is null, texts aren't shown; if `videos` is
/// null, videos aren't shown. The arguments passed by reference or pointer must outlive the scene.
std::shared_ptr<Scene2D> CreateScene2D(Engine& engine, Media& media, std::shared_ptr<const Font> font,
                                       Random& random, VideoPlayers* videos = nullptr);

}  // namespace Plotvane
