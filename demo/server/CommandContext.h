#pragma once

#include <stdexcept>

#include "Game.h"
#include "records/Codec.h"
#include "records/Login.h"

namespace Plotvane::Demo {

/// Thrown by a command that can't be carried out. The whole batch is then rejected.
struct Refused : std::runtime_error {
  Refused() : std::runtime_error("refused") {}
};

/// A command of a batch, with everything that its handler needs.
struct CommandContext {
  Game& game;
  Account& account;
  std::string code;
  ByteView command;
  std::vector<std::pair<std::string, Bytes>>& responses;

  template <class Command>
  Command Read() const {
    return Parse<Command>(command);
  }
  /// Returns an entry of `Game::catalog`.
  template <class T>
  T ReadCatalog(std::string_view code) const {
    const auto found = game.catalog.find(code);
    // An older catalog lacks entries that were added since.
    if (found == game.catalog.end()) throw Refused();
    return Parse<T>(found->second);
  }
  /// Adds the command's response to the batch's response.
  template <class T>
  void Respond(const T& value) const {
    responses.emplace_back(code, Records::Encode(value));
  }

  template <class T>
  static T Parse(ByteView bytes) {
    MessagePack::Reader in(bytes);
    T value{};
    Records::Codec::Read(in, value);
    return value;
  }
  /// Clients send numbers as text.
  static std::int32_t ParseNumber(const Records::Text& text);
  static std::int32_t Now();

  /// All premium options of the story.
  std::vector<Records::PurchasedLocalProduct> PremiumOptions() const;

  /// Time until the tickets are refilled, and the minimum time between two video bonuses and between two
  /// rounds of the mini-game.
  static constexpr std::int32_t TicketRefillSeconds = 3600, VideoCooldownSeconds = 300,
                                MinigameCooldownSeconds = 60;
  std::int32_t& Balance(Records::AssetGroup group) const;
  void Pay(Records::AssetGroup group, std::int32_t price) const;
};

using Commands = std::map<std::string_view, void (*)(CommandContext&)>;
/// Log-in, languages and the files of the story.
extern const Commands StoryCommands;
/// Where the player is.
extern const Commands ProgressCommands;
/// What the player has, buys and wins.
extern const Commands MoneyCommands;

}  // namespace Plotvane::Demo
