#include <algorithm>

#include "Turn.h"

namespace Plotvane::Demo {

using namespace Records;

namespace {

constexpr std::int32_t ChapterRubies = 2;

/// What loading, restarting, jumping and resetting have in common.
struct Place {
  std::int32_t drama = 0, episode = 0, chapter = 0, slot = 0;
};
template <class Command>
Place PlaceOf(const Command& command) {
  return {Turn::Number(command.drama_id), Turn::Number(command.episode_id), Turn::Number(command.chapter_id),
          Turn::Number(command.save_slot)};
}

/// The record kept for the player's language.
auto FindProgress(Turn& turn, const Place& place) {
  auto& records = turn.account.progress;
  return std::ranges::find_if(records, [&](const ProgressRecord& record) {
    return record.drama_id == place.drama && record.episode_id == place.episode &&
           record.save_slot == place.slot && record.language_id == turn.account.status.lang;
  });
}

void SaveProgress(Turn& turn) {
  const auto save = turn.Read<SaveProgressCommand>();
  const Place place = PlaceOf(save);
  const ProgressRecord record{.drama_id = place.drama,
                              .episode_id = place.episode,
                              .story_id = Turn::Number(save.story_id),
                              .language_id = turn.account.status.lang,
                              .chapter_id = place.chapter,
                              .command_id = Turn::Number(save.command_id),
                              .save_slot = place.slot,
                              .point = Turn::Number(save.point),
                              .data = save.data};
  const auto found = FindProgress(turn, place);
  if (found != turn.account.progress.end()) {
    *found = record;
  } else {
    turn.account.progress.push_back(record);
  }
}

void ListProgress(Turn& turn) {
  const auto command = turn.Read<EpisodeProgressListCommand>();
  std::vector<ProgressRecord> records = turn.account.progress;
  std::erase_if(records, [&](const ProgressRecord& record) {
    return record.drama_id != Turn::Number(command.drama_id) ||
           (command.episode_id && record.episode_id != Turn::Number(command.episode_id));
  });
  turn.Answer(records);
}

/// Each chapter behind an episode's first costs a ticket, once.
void OpenChapter(Turn& turn) {
  const Place place = PlaceOf(turn.Read<Command050008>());
  if (place.chapter <= 1) return;
  const std::string chapter = std::to_string(place.episode) + "/" + std::to_string(place.chapter);
  auto& opened = turn.account.openedChapters;
  if (std::ranges::count(opened, chapter) > 0) return;
  turn.Pay(AssetGroup::Ticket, 1);
  opened.push_back(chapter);
}

/// The player stands at the chapter's beginning from now on.
void MoveTo(Turn& turn, const Place& place) {
  const auto found = FindProgress(turn, place);
  if (found == turn.account.progress.end()) return;
  found->chapter_id = place.chapter;
  found->point = place.chapter - 1;
}

void RestartChapter(Turn& turn) {
  const Place place = PlaceOf(turn.Read<Command050009>());
  if (place.chapter > 1) turn.Pay(AssetGroup::Ticket, 1);
  MoveTo(turn, place);
}

void JumpToChapter(Turn& turn) {
  MoveTo(turn, PlaceOf(turn.Read<JumpToChapterCommand>()));
}

void ForgetProgress(Turn& turn) {
  const auto command = turn.Read<ResetGameProgressCommand>();
  const auto found = FindProgress(turn, {.drama = Turn::Number(command.drama_id),
                                         .episode = Turn::Number(command.episode_id),
                                         .slot = Turn::Number(command.save_slot)});
  if (found != turn.account.progress.end()) turn.account.progress.erase(found);
}

/// Each chapter pays once.
void EndChapter(Turn& turn) {
  const auto command = turn.Read<EndChapterCommand>();
  const std::string chapter = command.episode_id.value_or("") + "/" + command.chapter_id.value_or("");
  auto& finished = turn.account.finishedChapters;
  if (std::ranges::count(finished, chapter) > 0) return;
  finished.push_back(chapter);
  turn.account.status.ruby += ChapterRubies;
  turn.Answer(ChapterEndBonus{BonusAmount{.ruby = ChapterRubies}});
}

void KeepNickname(Turn& turn) {
  const auto command = turn.Read<NicknameCommand>();
  const std::int32_t drama = Turn::Number(command.drama_id);
  std::erase_if(turn.account.nicknames,
                [&](const DramaNickname& nickname) { return nickname.drama_id == drama; });
  turn.account.nicknames.push_back({.drama_id = drama, .nickname = command.nickname});
}

}  // namespace

const Commands ProgressCommands{
    {"050004", SaveProgress},   {"050005", ListProgress},
    {"050006", ForgetProgress}, {"050008", OpenChapter},
    {"050009", RestartChapter}, {"050014", [](Turn& turn) { turn.Answer(turn.account.nicknames); }},
    {"050015", KeepNickname},   {"050017", EndChapter},
    {"050019", JumpToChapter},
};

}  // namespace Plotvane::Demo
