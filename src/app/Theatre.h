#pragma once

#include <functional>
#include <memory>
#include <string>

#include "app/StoryPlayer.h"
#include "base/Random.h"
#include "media/Media.h"
#include "modules/QuickTime.h"
#include "platform/audio/AudioDevice.h"
#include "platform/audio/AudioMixer.h"
#include "platform/audio/AudioRecorder.h"
#include "platform/tasks/Scheduler.h"
#include "platform/tasks/Workers.h"
#include "platform/ui/Canvas.h"
#include "platform/window/Window.h"
#include "scene/Scene2D.h"
#include "ui/common/LocalizedText.h"
#include "ui/game/GameUIPresenter.h"
#include "video/VideoPlayers.h"

namespace Plotvane {

/// All that it takes to see, hear and read a story in a window. Whoever runs it decides what to play, keeps
/// the reader's position (`player.content->SetListener`) and sells options.
class Theatre : private GameUIPresenter::IListener {
 public:
  struct Options {
    /// Of the program's own texts and of the backlog.
    std::string language = "en";
    /// Otherwise sounds are played for nobody, in step with the frames.
    bool audible = false;
    /// Keeps what is played for nobody in `recorder`.
    bool record = false;
    /// For copies of videos, which may be deleted at any time.
    std::filesystem::path cacheFolder = std::filesystem::temp_directory_path() / "plotvane-videos";
  };

  /// Null and a message for the player when something that ships with the program is missing. The services
  /// and the window must outlive it; the types must know the nodes of scenes.
  static std::unique_ptr<Theatre> Open(Window& window, const StoryPlayer::Services& services,
                                       const Options& options, std::string& error);
  ~Theatre() override;

  /// Moves everything on. No time passes for the story while it loads.
  void Step(float seconds, const Input& input);
  /// Draws the present frame for the window to show.
  void Draw();
  /// Holds the sound while no frames come.
  void SetPaused(bool paused);

  /// Rubies that an option still costs; without it all are free.
  std::function<int(const std::string& purchaseID)> premiumPrice;
  /// Runs `onBought` when the purchase has succeeded.
  std::function<void(const std::string& purchaseID, std::function<void()> onBought)> buyPremium;

  bool IsTextBoxVisible() const { return textBoxVisible; }
  bool AreChoicesVisible() const { return choicesVisible; }
  bool IsBacklogVisible() const { return backlogVisible; }
  /// A pixel at which a tap leads on, for programs that read by themselves: the first answer when the story
  /// asks something, an open place when it waits, else the first thing in the scene that can be touched.
  Vec2 PlaceToTap();

 private:
  Theatre(Window& window, const StoryPlayer::Services& services, const Options& options,
          std::shared_ptr<const Font> font);
  std::string RaiseCurtain(const Options& options);

  int GetPremiumPrice(const std::string& purchaseID) override;
  void BuyPremium(const std::string& purchaseID, std::function<void()> onBought) override;
  std::string GetBacklogText() override;
  void OnTextBoxVisible(bool visible) override { textBoxVisible = visible; }
  void OnChoicesVisible(bool visible) override { choicesVisible = visible; }
  void OnBacklogVisible(bool visible) override;
  void OnAutoButton(bool on) override { player.engine.ApplyTextSettings(on, true, true); }
  void OnCloseButton() override { player.content->PauseIfRunning(); }
  bool OnBack();
  std::optional<Vec2> FirstAnswer();

  Window& window;
  Random random;
  /// The last picture of a chapter that is over, while the next one loads.
  RenderTargetPtr curtain;
  bool keepsSound;
  bool textBoxVisible = false;
  bool choicesVisible = false;
  bool backlogVisible = false;

 public:
  // In the order in which they build on each other.
  Scheduler scheduler;
  Workers workers;
  AudioMixer mixer;
  Media media;
  VideoPlayers videos;
  Ui::Canvas canvas;
  LocalizedText texts;
  /// The story screen.
  std::unique_ptr<GameUIView> view;
  std::unique_ptr<GameUIPresenter> presenter;
  StoryPlayer player;
  std::shared_ptr<Scene2D> scene;
  std::shared_ptr<QuickTime> quickTime;
  AudioRecorder recorder;

 private:
  std::unique_ptr<AudioDevice> loudspeakers;
};

}  // namespace Plotvane
