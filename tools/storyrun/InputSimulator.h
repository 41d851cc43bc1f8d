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
  /// Without a script, taps whenever the story waits, and chooses the first option. With `keepsPictures`,
  /// requests a screenshot before each tap, and chooses the next option when the story returns to a choice.
  InputSimulator(Plotvane::Stage& stage, const std::optional<Script>& script, bool keepsPictures)
      : stage(stage), script(script), keepsPictures(keepsPictures) {}

  /// Returns the input of the next frame. `time` is the played time in seconds.
  Plotvane::Input NextInput(double time);
  /// Returns the names of the screenshots to take of this frame.
  std::vector<std::string> TakeScreenshotNames() { return std::exchange(shots, {}); }
  bool IsScriptFinished() const { return left; }

 private:
  void Follow(double time);
  void ReadOn(double time);
  /// Of so many answers.
  std::size_t Choose(std::size_t count);
  void Tap(Plotvane::Vec2 pixel);
  void Press(const std::string& key);

  Plotvane::Stage& stage;
  const std::optional<Script>& script;
  const bool keepsPictures;
  int pictures = 0;
  /// The last moment of which there is one: a state and its second.
  std::pair<std::string, float> pictured;
  /// How many questions of each state it has answered.
  std::map<std::string, std::size_t> turns;
  Plotvane::Input input;
  std::size_t next = 0;
  std::vector<std::string> shots;
  bool left = false;
  bool atRest = false;
  double lastTap = -1;
};
