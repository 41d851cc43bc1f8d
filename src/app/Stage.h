#pragma once

#include <memory>
#include <string>

#include "app/StoryPlayer.h"
#include "base/Random.h"
#include "media/Media.h"
#include "modules/QuickTime.h"
#include "platform/audio/AudioDevice.h"
#include "platform/audio/AudioMixer.h"
#include "platform/audio/AudioRecorder.h"
#include "platform/files/Folders.h"
#include "platform/tasks/Scheduler.h"
#include "platform/tasks/Workers.h"
#include "platform/ui/Canvas.h"
#include "platform/window/Window.h"
#include "scene/SceneTransitions.h"
#include "ui/common/LocalizedText.h"
#include "ui/game/GameUIPresenter.h"
#include "video/VideoPlayers.h"

namespace Plotvane {

/// All that is seen and heard of a story in a window, from back to front: the scene, what still covers it of
/// older pictures, then the layers of one canvas in the order of their layouts. Whoever plays chapters owns
/// one, answers what the story reports (`player.content`) and what the reader asks for (`presenter`).
class Stage {
 public:
  struct Options {
    /// Of the program's own texts and of the backlog.
    std::string language = "en";
    /// If false, sounds are mixed in step with the frames but not heard.
    bool useAudioDevice = false;
    /// Without an audio device: keeps the mixed sound in `audioRecorder`.
    bool recordAudio = false;
    /// For copies of videos, which may be deleted at any time.
    std::filesystem::path cacheFolder = Folders::OfUser().cache / "videos";
    /// The device's own video player, if it has one.
    std::shared_ptr<AndroidDevice> videoPlayer = {};
  };

  /// Returns null and sets `error` to a message for the player if a file of the application is missing. The
  /// services and the window must outlive the stage. The record types must include the scene's nodes.
  static std::unique_ptr<Stage> Create(Window& window, const StoryPlayer::Services& services,
                                       const Options& options, std::string& error);
  ~Stage();

  /// Of the story, as in "ja" or "日本語": it names the folder of the backlog and tells how lines are broken.
  void SetLanguage(const std::string& language);

  /// Moves everything on. No time passes for the story while it loads.
  void Step(float seconds, const Input& input);
  /// Draws the present frame for the window to show.
  void Draw();
  /// Holds the sound while no frames come.
  void SetPaused(bool paused);

 private:
  Stage(Window& window, const StoryPlayer::Services& services, const Options& options,
        std::shared_ptr<const Font> font);
  std::string OpenScreens(const Options& options);
  void TidyUp(float seconds);
  void ShowClickables();
  /// Returns a pixel of the clickable object that the player has activated by keyboard, if any.
  std::optional<Vec2> ActivatedClickable();

  bool keepsSound;
  float untilTidyUp = 0;  ///< 0 when there is nothing to do

 public:
  // In the order in which they build on each other.
  Random random;
  Window& window;
  Scheduler scheduler;
  Workers workers;
  AudioMixer mixer;
  Media media;
  VideoPlayers videos;
  Ui::Canvas canvas;
  LocalizedText texts;
  StoryPlayer player;
  std::shared_ptr<Scene2D> scene;
  std::shared_ptr<SceneTransitions> transitions;
  std::shared_ptr<QuickTime> quickTime;
  /// The story screen.
  std::unique_ptr<GameUIView> view;
  std::unique_ptr<GameUIPresenter> presenter;
  AudioRecorder audioRecorder;

 private:
  std::unique_ptr<AudioDevice> audioDevice;
};

}  // namespace Plotvane
