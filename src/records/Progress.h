#pragma once

#include "records/Shop.h"

namespace Plotvane::Records {

// Requests and responses for the player's saves. Ids are numbers in responses, but strings with decimal
// digits in commands.

/// The save in one slot of an episode. `data` is the save as JSON.
struct ProgressRecord {
  std::int32_t drama_id = 0, episode_id = 0, story_id = 0, language_id = 0, chapter_id = 0, command_id = 0,
               save_slot = 0, point = 0;
  OptionalText last_played_at;
  std::int32_t serial = 0;
  OptionalText version, data;
  static constexpr auto Fields = Members(
      Field{"drama_id", &ProgressRecord::drama_id}, Field{"episode_id", &ProgressRecord::episode_id},
      Field{"story_id", &ProgressRecord::story_id}, Field{"language_id", &ProgressRecord::language_id},
      Field{"chapter_id", &ProgressRecord::chapter_id}, Field{"command_id", &ProgressRecord::command_id},
      Field{"save_slot", &ProgressRecord::save_slot}, Field{"point", &ProgressRecord::point},
      Field{"last_played_at", &ProgressRecord::last_played_at}, Field{"serial", &ProgressRecord::serial},
      Field{"version", &ProgressRecord::version}, Field{"data", &ProgressRecord::data});
};

/// The player's nickname in a story.
struct DramaNickname {
  std::int32_t drama_id = 0;
  OptionalText nickname, version;
  static constexpr auto Fields =
      Members(Field{"drama_id", &DramaNickname::drama_id}, Field{"nickname", &DramaNickname::nickname},
              Field{"version", &DramaNickname::version});
};

struct DailyBonus {
  bool available = false;
  std::int32_t ruby = 0, day = 0, next_ts = 0;
  static constexpr auto Fields =
      Members(Field{"available", &DailyBonus::available}, Field{"ruby", &DailyBonus::ruby},
              Field{"day", &DailyBonus::day}, Field{"next_ts", &DailyBonus::next_ts});
};

/// Requests all progress records of a story.
struct ProgressListCommand {
  static constexpr std::string_view code = "050005";
  OptionalText drama_id;
  static constexpr auto Fields = Members(Field{"drama_id", &ProgressListCommand::drama_id});
};

/// Requests the progress records of one episode.
struct EpisodeProgressListCommand {
  static constexpr std::string_view code = "050005";
  OptionalText drama_id, episode_id;
  static constexpr auto Fields = Members(Field{"drama_id", &EpisodeProgressListCommand::drama_id},
                                         Field{"episode_id", &EpisodeProgressListCommand::episode_id});
};

/// Requests the player's nicknames.
struct Command050014 {
  static constexpr std::string_view code = "050014";
  OptionalText drama_id;
  static constexpr auto Fields = Members(Field{"drama_id", &Command050014::drama_id});
};

// --- Loading saves

/// Tells the server which chapter the player is going to play.
struct Command050008 {
  static constexpr std::string_view code = "050008";
  OptionalText drama_id, episode_id, chapter_id, save_slot;
  static constexpr auto Fields =
      Members(Field{"drama_id", &Command050008::drama_id}, Field{"episode_id", &Command050008::episode_id},
              Field{"chapter_id", &Command050008::chapter_id}, Field{"save_slot", &Command050008::save_slot});
};

struct LoadGameProgressRequest {
  std::optional<Command050008> command050008 = Command050008{};
  std::optional<UserStatusCommand> userStatusCommand = UserStatusCommand{};
  std::optional<LocalProductsCommand> localProductsCommand = LocalProductsCommand{};
  std::optional<ProgressListCommand> progressListCommand = ProgressListCommand{};
  std::optional<Command050014> command050014 = Command050014{};
  static constexpr auto PositionalFields =
      Members(&LoadGameProgressRequest::command050008, &LoadGameProgressRequest::userStatusCommand,
              &LoadGameProgressRequest::localProductsCommand, &LoadGameProgressRequest::progressListCommand,
              &LoadGameProgressRequest::command050014);
};

struct LoadGameProgressResponse {
  std::optional<UserStatus> userStatus;
  List<ProgressRecord> progressRecords;
  List<DramaNickname> dramaNicknames;
  List<PurchasedLocalProduct> purchasedLocalProducts;
  std::optional<DailyBonus> dailyBonus;
  static constexpr auto Fields = Members(Field{"050001", &LoadGameProgressResponse::userStatus},
                                         Field{"050005", &LoadGameProgressResponse::progressRecords},
                                         Field{"050014", &LoadGameProgressResponse::dramaNicknames},
                                         Field{"080001", &LoadGameProgressResponse::purchasedLocalProducts},
                                         Field{"040002", &LoadGameProgressResponse::dailyBonus});
};

struct Request050008 {
  std::optional<Command050008> command050008 = Command050008{};
  std::optional<UserStatusCommand> userStatusCommand = UserStatusCommand{};
  std::optional<ProgressListCommand> progressListCommand = ProgressListCommand{};
  std::optional<Command050014> command050014 = Command050014{};
  static constexpr auto PositionalFields =
      Members(&Request050008::command050008, &Request050008::userStatusCommand,
              &Request050008::progressListCommand, &Request050008::command050014);
};

struct Response050008 {
  std::optional<UserStatus> userStatus;
  List<ProgressRecord> progressRecords;
  static constexpr auto Fields = Members(Field{"050001", &Response050008::userStatus},
                                         Field{"050005", &Response050008::progressRecords});
};

// --- Storing saves

/// Uploads a save. `point` is the chapter's number minus one. `command_id` is the save's revision: see
/// `SaveVersions`.
struct SaveProgressCommand {
  OptionalText id = "050004", drama_id, episode_id, story_id, chapter_id, command_id, point, save_slot, data;
  static constexpr auto Fields = Members(
      Field{"id", &SaveProgressCommand::id}, Field{"drama_id", &SaveProgressCommand::drama_id},
      Field{"episode_id", &SaveProgressCommand::episode_id},
      Field{"story_id", &SaveProgressCommand::story_id},
      Field{"chapter_id", &SaveProgressCommand::chapter_id},
      Field{"command_id", &SaveProgressCommand::command_id}, Field{"point", &SaveProgressCommand::point},
      Field{"save_slot", &SaveProgressCommand::save_slot}, Field{"data", &SaveProgressCommand::data});
};

struct NicknameCommand {
  OptionalText id = "050015", drama_id, nickname;
  static constexpr auto Fields =
      Members(Field{"id", &NicknameCommand::id}, Field{"drama_id", &NicknameCommand::drama_id},
              Field{"nickname", &NicknameCommand::nickname});
};

struct VolumeSettingsCommand {
  OptionalText id = "011006", drama_id, episode_id, chapter_id, systemvol, appvol;
  static constexpr auto Fields = Members(
      Field{"id", &VolumeSettingsCommand::id}, Field{"drama_id", &VolumeSettingsCommand::drama_id},
      Field{"episode_id", &VolumeSettingsCommand::episode_id},
      Field{"chapter_id", &VolumeSettingsCommand::chapter_id},
      Field{"systemvol", &VolumeSettingsCommand::systemvol}, Field{"appvol", &VolumeSettingsCommand::appvol});
};

struct SaveGameProgressRequest {
  std::optional<SaveProgressCommand> saveProgressCommand = SaveProgressCommand{};
  std::optional<NicknameCommand> nicknameCommand = NicknameCommand{};
  std::optional<VolumeSettingsCommand> volumeSettingsCommand = VolumeSettingsCommand{};
  static constexpr auto PositionalFields =
      Members(&SaveGameProgressRequest::saveProgressCommand, &SaveGameProgressRequest::nicknameCommand,
              &SaveGameProgressRequest::volumeSettingsCommand);
};

using SaveGameProgressResponse = EmptyResponse;

// --- Ending, restarting and jumping to chapters, and deleting progress

struct EndChapterCommand {
  static constexpr std::string_view code = "050017";
  OptionalText drama_id, episode_id, chapter_id;
  static constexpr auto Fields = Members(Field{"drama_id", &EndChapterCommand::drama_id},
                                         Field{"episode_id", &EndChapterCommand::episode_id},
                                         Field{"chapter_id", &EndChapterCommand::chapter_id});
};

struct EndChapterRequest {
  std::optional<EndChapterCommand> endChapterCommand = EndChapterCommand{};
  std::optional<SaveProgressCommand> saveProgressCommand = SaveProgressCommand{};
  std::optional<UserStatusCommand> userStatusCommand = UserStatusCommand{};
  static constexpr auto PositionalFields =
      Members(&EndChapterRequest::endChapterCommand, &EndChapterRequest::saveProgressCommand,
              &EndChapterRequest::userStatusCommand);
};

struct BonusAmount {
  std::int32_t ticket = 0, ruby = 0;
  static constexpr auto Fields =
      Members(Field{"ticket", &BonusAmount::ticket}, Field{"ruby", &BonusAmount::ruby});
};

struct ChapterEndBonus {
  std::optional<BonusAmount> bonus;
  static constexpr auto Fields = Members(Field{"bonus", &ChapterEndBonus::bonus});
};

struct EndChapterResponse {
  std::optional<UserStatus> userStatus;
  std::optional<ChapterEndBonus> chapterEndBonus;
  static constexpr auto Fields = Members(Field{"050001", &EndChapterResponse::userStatus},
                                         Field{"050017", &EndChapterResponse::chapterEndBonus});
};

/// Restarts a chapter.
struct Command050009 {
  static constexpr std::string_view code = "050009";
  OptionalText drama_id, episode_id, chapter_id, save_slot;
  static constexpr auto Fields =
      Members(Field{"drama_id", &Command050009::drama_id}, Field{"episode_id", &Command050009::episode_id},
              Field{"chapter_id", &Command050009::chapter_id}, Field{"save_slot", &Command050009::save_slot});
};

struct Request050009 {
  std::optional<Command050009> command050009 = Command050009{};
  std::optional<UserStatusCommand> userStatusCommand = UserStatusCommand{};
  std::optional<ProgressListCommand> progressListCommand = ProgressListCommand{};
  std::optional<Command050014> command050014 = Command050014{};
  static constexpr auto PositionalFields =
      Members(&Request050009::command050009, &Request050009::userStatusCommand,
              &Request050009::progressListCommand, &Request050009::command050014);
};

using Response050009 = Response050008;
using RestartChapterResponse = Response050009;

struct JumpToChapterCommand {
  static constexpr std::string_view code = "050019";
  OptionalText drama_id, episode_id, chapter_id, save_slot;
  static constexpr auto Fields = Members(Field{"drama_id", &JumpToChapterCommand::drama_id},
                                         Field{"episode_id", &JumpToChapterCommand::episode_id},
                                         Field{"chapter_id", &JumpToChapterCommand::chapter_id},
                                         Field{"save_slot", &JumpToChapterCommand::save_slot});
};

struct JumpToChapterRequest {
  std::optional<JumpToChapterCommand> jumpToChapterCommand = JumpToChapterCommand{};
  std::optional<UserStatusCommand> userStatusCommand = UserStatusCommand{};
  std::optional<EpisodeProgressListCommand> episodeProgressListCommand = EpisodeProgressListCommand{};
  std::optional<Command050014> command050014 = Command050014{};
  static constexpr auto PositionalFields =
      Members(&JumpToChapterRequest::jumpToChapterCommand, &JumpToChapterRequest::userStatusCommand,
              &JumpToChapterRequest::episodeProgressListCommand, &JumpToChapterRequest::command050014);
};

using JumpToChapterResponse = Response050008;

struct ResetGameProgressCommand {
  static constexpr std::string_view code = "050006";
  OptionalText drama_id, episode_id, save_slot;
  static constexpr auto Fields = Members(Field{"drama_id", &ResetGameProgressCommand::drama_id},
                                         Field{"episode_id", &ResetGameProgressCommand::episode_id},
                                         Field{"save_slot", &ResetGameProgressCommand::save_slot});
};

struct ResetGameProgressRequest {
  std::optional<ResetGameProgressCommand> resetGameProgressCommand = ResetGameProgressCommand{};
  static constexpr auto PositionalFields = Members(&ResetGameProgressRequest::resetGameProgressCommand);
};

using ResetGameProgressResponse = EmptyResponse;

}  // namespace Plotvane::Records
