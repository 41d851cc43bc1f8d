#pragma once

#include <memory>

#include "engine/CommandTimeline.h"
#include "scene/Scene.h"
#include "story/commands/Scene2D.h"

namespace Plotvane {

/// Asks for what the transition needs to begin without a wait.
void RequestObjectTransition(const Commands::Scene2D::ObjectTransition& command, IResourceRequests& requests,
                             const SceneServices& services);

/// Lets an object come into the scene or leave it on the way that the command names.
void AddObjectTransition(CommandTimeline& timeline, const std::shared_ptr<Scene>& scene,
                         const std::shared_ptr<Commands::Scene2D::ObjectTransition>& command,
                         IResources& resources);

}  // namespace Plotvane
