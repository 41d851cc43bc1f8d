#pragma once

#include <memory>
#include <optional>
#include <string>

#include "app/StoryPlayer.h"
#include "base/Random.h"
#include "base/Result.h"
#include "media/Media.h"
#include "modules/QuickTimeEvents.h"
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

/// Shows a story in a window and plays its audio. Draws from back to front: the scene, the snapshots of
/// running transitions, then the UI.
///
/// Start chapters through `storyPlayer`. Listen to `storyPlayer.content` for events of the story, and to
/// `presenter` for what the player does in its UI.
class Stage {
 public:
  struct Options {
    /// Language code of the built-in texts and of the backlog.
    std::string language = "en";
    /// If false, audio is mixed in sync with the frames but not played.
    bool useAudioDevice = false;
    /// Whether to record the mixed audio in `audioRecorder`. Ignored while an audio device is playing.
    bool recordAudio = false;
    /// Folder for temporary copies of videos. They may be deleted at any time.
    std::filesystem::path cacheFolder = Folders::ForApplication().cache / "videos";
    /// Used to play videos with the device's own player. Null except on Android.
    std::shared_ptr<AndroidDevice> androidDevice = {};
  };

  /// Returns null and sets `error` to a message for the player if an application file is missing. The
  /// services and the window must outlive the stage. The record types must include the scene's nodes.
  static std::unique_ptr<Stage> Create(Window& window, const StoryPlayer::Services& services,
                                       const Options& options, std::string& error);
  ~Stage();

  /// Sets the story's language, such as "ja" or "日本語". It determines the folder in which the backlog is
  /// stored, and the rules for line breaks.
  void SetStoryLanguage(const std::string& language);

  /// Advances everything by one frame. The story's clock is stopped while the story is loading.
  void Step(float seconds, const Input& input);
  /// Draws the current frame. The caller then presents the window.
  void Draw();
  /// Pauses or resumes the audio. Call this when the frame loop is paused or resumed.
  void SetPaused(bool paused);

 private:
  Stage(Window& window, const StoryPlayer::Services& services, const Options& options,
        std::shared_ptr<const Font> font);
  void RegisterEngineModules();
  SceneTransitions::SnapshotHandle SnapshotAndReplaceScene(const Drama::Scene2DData& layout);
  ErrorMessage CreateScreens(const Options& options);

  // Functions that `Step` calls

  void StepEngine(float seconds, const Input& input, const Ui::InputResult& uiResult);
  bool ShouldSimulateTap(const Input& input, const Ui::InputResult& uiResult) const;
  FrameInput MakeStoryInput(float seconds, const Input& input, const Ui::InputResult& uiResult) const;
  void ConvertKeyboardActivationToTap(FrameInput& storyInput);
  /// Passes the scene's clickable objects to the UI, which makes them selectable by keyboard.
  void UpdateClickables();
  void AdvanceMemoryTrimTimer(float secondsSinceLastFrame);
  /// Advances the mixer by one frame, unless an audio device drives it.
  void AdvanceAudioWithoutDevice(float seconds);
  void KeepScreenOnIfNeeded();

  const bool recordAudio;
  /// Seconds until unused memory is freed. No value if nothing has been loaded since it was last freed.
  std::optional<float> secondsUntilTrim;

 public:
  // The members are constructed in this order: each may use those before it.
  Random random;
  Window& window;
  Scheduler scheduler;
  Workers workers;
  AudioMixer mixer;
  Media media;
  VideoPlayers videos;
  Ui::Canvas canvas;
  LocalizedText texts;
  StoryPlayer storyPlayer;
  std::shared_ptr<Scene2D> scene;
  std::shared_ptr<SceneTransitions> transitions;
  std::shared_ptr<QuickTimeEvents> quickTimeEvents;
  /// The UI of the running story.
  std::unique_ptr<GameUIView> view;
  std::unique_ptr<GameUIPresenter> presenter;
  AudioRecorder audioRecorder;

 private:
  std::unique_ptr<AudioDevice> audioDevice;
};

}  // namespace Plotvane
