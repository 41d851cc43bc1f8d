#pragma once

#include "story/commands/Audio.h"
#include "story/commands/Experimental.h"
#include "story/commands/General.h"
#include "story/commands/QTE.h"
#include "story/commands/Scene2D.h"
#include "story/commands/SceneTransition.h"
#include "story/commands/UI.h"
