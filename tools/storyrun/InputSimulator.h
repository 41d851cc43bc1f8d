#pragma once

#include <map>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "Script.h"
#include "app/Stage.h"

/// Simulates the player's input, from a script or automatically.
class InputSimulator {
 public:
  /// Without a script, taps whenever the story waits, and chooses the first option. With `takesScreenshots`,
  /// requests a screenshot before each tap, and chooses the next option when the story returns to a choice.
  InputSimulator(Plotvane::Stage& stage, const std::optional<Script>& script, bool takesScreenshots)
      : stage(stage), script(script), takesScreenshots(takesScreenshots) {}

  /// Returns the input of the next frame. `time` is the played time in seconds.
  Plotvane::Input NextInput(double time);
  /// Returns the names of the screenshots to save of this frame. The next call returns only new ones.
  std::vector<std::string> ConsumeScreenshotNames() { return std::exchange(screenshotNames, {}); }
  bool IsScriptFinished() const { return isScriptFinished; }

 private:
  /// State of the story, and the time in its timeline.
  using Moment = std::pair<std::string, float>;

  void RunScript(double time);
  void PlayAutomatically(double time);
  void RequestScreenshot(const Moment& moment);
  std::size_t ChooseOption(std::size_t count);
  void Tap(Plotvane::Vec2 pixel);
  void PressKey(const std::string& key);

  Plotvane::Stage& stage;
  const std::optional<Script>& script;
  const bool takesScreenshots;

  Plotvane::Input input;
  std::vector<std::string> screenshotNames;

  // For the script.
  std::size_t nextAction = 0;
  bool isScriptFinished = false;

  // For automatic play.
  bool isWaiting = false;
  double lastTapTime = -1;
  int screenshotCount = 0;
  Moment lastScreenshot;
  /// How many choices were made in each state.
  std::map<std::string, std::size_t> choicesByState;
};
