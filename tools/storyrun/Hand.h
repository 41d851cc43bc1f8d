#pragma once

#include <map>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "Script.h"
#include "app/Stage.h"

/// The reader's hand: what it does in each frame, by a script or by itself.
class Hand {
 public:
  /// Without a script it taps whenever the story waits, and takes the first answer offered. With
  /// `keepsPictures` it first takes a picture of what it taps at, and where the story comes back to a
  /// question it takes the next answer.
  Hand(Plotvane::Stage& stage, const std::optional<Script>& script, bool keepsPictures)
      : stage(stage), script(script), keepsPictures(keepsPictures) {}

  /// `time` is the second of played time.
  Plotvane::Input Act(double time);
  /// Names of the pictures to take of this frame.
  std::vector<std::string> TakeShots() { return std::exchange(shots, {}); }
  /// Whether the script has come to its end.
  bool HasLeft() const { return left; }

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
