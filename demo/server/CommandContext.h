#pragma once

#include <stdexcept>

#include "Game.h"
#include "records/Codec.h"
#include "records/Login.h"

namespace Plotvane::Demo {

/// Thrown by a command that the player isn't allowed to run, or that makes no sense. The server then rejects
/// the whole batch.
struct CommandRefused : std::runtime_error {
  CommandRefused() : std::runtime_error("refused") {}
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
    // catalogue.json may be older than the server and lack new entries.
    if (found == game.catalog.end()) throw CommandRefused();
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
  /// Parses a number that the client has sent as text. Throws CommandRefused if it isn't one.
  static std::int32_t ParseNumber(const Records::OptionalText& text);
  /// Returns the current time as Unix time.
  static std::int32_t Now();

  /// Whether the story has the chapter. `chapter` counts from 1.
  bool HasChapter(std::int32_t episodeId, std::int32_t chapter) const;
  std::vector<Records::PurchasedLocalProduct> PremiumOptions() const;

  /// Time until the tickets are refilled, and the minimum time between two video bonuses and between two
  /// rounds of the mini-game.
  static constexpr std::int32_t TicketRefillSeconds = 3600, VideoCooldownSeconds = 300,
                                MinigameCooldownSeconds = 60;
  std::int32_t& Balance(Records::AssetGroup group) const;
  /// Throws CommandRefused if the balance is too low.
  void Pay(Records::AssetGroup group, std::int32_t price) const;
};

using CommandHandler = void (*)(CommandContext&);
/// Handlers by command code.
using Commands = std::map<std::string_view, CommandHandler>;
/// Login, languages and the files of the story.
extern const Commands StoryCommands;
/// Saves, chapters and nicknames.
extern const Commands ProgressCommands;
/// Balances, purchases and the mini-game.
extern const Commands MoneyCommands;

}  // namespace Plotvane::Demo
