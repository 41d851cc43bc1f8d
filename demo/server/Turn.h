#pragma once

#include <stdexcept>

#include "Game.h"
#include "records/Codec.h"
#include "records/Login.h"

namespace Plotvane::Demo {

/// A command that asks for what can't be had. The whole batch is refused.
struct Refused : std::runtime_error {
  Refused() : std::runtime_error("refused") {}
};

/// One command on its turn.
struct Turn {
  Game& game;
  Account& account;
  std::string code;
  ByteView command;
  std::vector<std::pair<std::string, Bytes>>& answers;

  template <class Command>
  Command Read() const {
    return Parse<Command>(command);
  }
  template <class T>
  T Catalogue(std::string_view code) const {
    const auto found = game.catalogue.find(code);
    // An older catalogue lacks what was added since.
    if (found == game.catalogue.end()) throw Refused();
    return Parse<T>(found->second);
  }
  template <class T>
  void Answer(const T& value) const {
    answers.emplace_back(code, Records::Encode(value));
  }

  template <class T>
  static T Parse(ByteView bytes) {
    MessagePack::Reader in(bytes);
    T value{};
    Records::Codec::Read(in, value);
    return value;
  }
  /// Commands carry numbers as text.
  static std::int32_t Number(const Records::Text& text);
  static std::int32_t Now();

  /// The options that the story sells.
  std::vector<Records::PurchasedLocalProduct> Offers() const;

  /// Seconds until tickets come back, until a video pays again, and of a rest between rounds of the
  /// mini-game.
  static constexpr std::int32_t TicketWait = 3600, VideoWait = 300, RoundWait = 60;
  std::int32_t& Balance(Records::AssetGroup group) const;
  void Pay(Records::AssetGroup group, std::int32_t price) const;
};

using Commands = std::map<std::string_view, void (*)(Turn&)>;
/// Log-in, languages and the files of the story.
extern const Commands StoryCommands;
/// Where the player is.
extern const Commands ProgressCommands;
/// What the player has, buys and wins.
extern const Commands MoneyCommands;

}  // namespace Plotvane::Demo
