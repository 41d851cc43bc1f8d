#pragma once

#include <memory>

#include "engine/CommandTimeline.h"
#include "scene/Scene.h"
#include "story/commands/Scene2D.h"

namespace Plotvane {

/// Requests the shader of a transition, so that it is compiled before the transition starts.
void RequestObjectTransition(const Commands::Scene2D::ObjectTransition& command, IResourceRequests& requests,
                             const SceneServices& services);

/// Adds the transition of a command, which shows or hides an object, to the timeline.
void AddObjectTransition(CommandTimeline& timeline, const std::shared_ptr<Scene>& scene,
                         const std::shared_ptr<Commands::Scene2D::ObjectTransition>& command,
                         IResources& resources);

}  // namespace Plotvane
