#include <algorithm>

#include "CommandContext.h"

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
  return {CommandContext::ParseNumber(command.drama_id), CommandContext::ParseNumber(command.episode_id),
          CommandContext::ParseNumber(command.chapter_id), CommandContext::ParseNumber(command.save_slot)};
}

/// The record kept for the player's language.
auto FindProgress(CommandContext& context, const Place& place) {
  auto& records = context.account.progress;
  return std::ranges::find_if(records, [&](const ProgressRecord& record) {
    return record.drama_id == place.drama && record.episode_id == place.episode &&
           record.save_slot == place.slot && record.language_id == context.account.status.lang;
  });
}

void SaveProgress(CommandContext& context) {
  const auto save = context.Read<SaveProgressCommand>();
  const Place place = PlaceOf(save);
  const ProgressRecord record{.drama_id = place.drama,
                              .episode_id = place.episode,
                              .story_id = CommandContext::ParseNumber(save.story_id),
                              .language_id = context.account.status.lang,
                              .chapter_id = place.chapter,
                              .command_id = CommandContext::ParseNumber(save.command_id),
                              .save_slot = place.slot,
                              .point = CommandContext::ParseNumber(save.point),
                              .data = save.data};
  const auto found = FindProgress(context, place);
  if (found != context.account.progress.end()) {
    *found = record;
  } else {
    context.account.progress.push_back(record);
  }
}

void ListProgress(CommandContext& context) {
  const auto command = context.Read<EpisodeProgressListCommand>();
  std::vector<ProgressRecord> records = context.account.progress;
  std::erase_if(records, [&](const ProgressRecord& record) {
    return record.drama_id != CommandContext::ParseNumber(command.drama_id) ||
           (command.episode_id && record.episode_id != CommandContext::ParseNumber(command.episode_id));
  });
  context.Respond(records);
}

/// Each chapter behind an episode's first costs a ticket, once.
void OpenChapter(CommandContext& context) {
  const Place place = PlaceOf(context.Read<Command050008>());
  if (place.chapter <= 1) return;
  const std::string chapter = std::to_string(place.episode) + "/" + std::to_string(place.chapter);
  auto& opened = context.account.openedChapters;
  if (std::ranges::count(opened, chapter) > 0) return;
  context.Pay(AssetGroup::Ticket, 1);
  opened.push_back(chapter);
}

/// The player stands at the chapter's beginning from now on.
void MoveTo(CommandContext& context, const Place& place) {
  const auto found = FindProgress(context, place);
  if (found == context.account.progress.end()) return;
  found->chapter_id = place.chapter;
  found->point = place.chapter - 1;
}

void RestartChapter(CommandContext& context) {
  const Place place = PlaceOf(context.Read<Command050009>());
  if (place.chapter > 1) context.Pay(AssetGroup::Ticket, 1);
  MoveTo(context, place);
}

void JumpToChapter(CommandContext& context) {
  MoveTo(context, PlaceOf(context.Read<JumpToChapterCommand>()));
}

void ForgetProgress(CommandContext& context) {
  const auto command = context.Read<ResetGameProgressCommand>();
  const auto found = FindProgress(context, {.drama = CommandContext::ParseNumber(command.drama_id),
                                            .episode = CommandContext::ParseNumber(command.episode_id),
                                            .slot = CommandContext::ParseNumber(command.save_slot)});
  if (found != context.account.progress.end()) context.account.progress.erase(found);
}

/// Each chapter pays once.
void EndChapter(CommandContext& context) {
  const auto command = context.Read<EndChapterCommand>();
  const std::string chapter = command.episode_id.value_or("") + "/" + command.chapter_id.value_or("");
  auto& finished = context.account.finishedChapters;
  if (std::ranges::count(finished, chapter) > 0) return;
  finished.push_back(chapter);
  context.account.status.ruby += ChapterRubies;
  context.Respond(ChapterEndBonus{BonusAmount{.ruby = ChapterRubies}});
}

void KeepNickname(CommandContext& context) {
  const auto command = context.Read<NicknameCommand>();
  const std::int32_t drama = CommandContext::ParseNumber(command.drama_id);
  std::erase_if(context.account.nicknames,
                [&](const DramaNickname& nickname) { return nickname.drama_id == drama; });
  context.account.nicknames.push_back({.drama_id = drama, .nickname = command.nickname});
}

}  // namespace

const Commands ProgressCommands{
    {"050004", SaveProgress},
    {"050005", ListProgress},
    {"050006", ForgetProgress},
    {"050008", OpenChapter},
    {"050009", RestartChapter},
    {"050014", [](CommandContext& context) { context.Respond(context.account.nicknames); }},
    {"050015", KeepNickname},
    {"050017", EndChapter},
    {"050019", JumpToChapter},
};

}  // namespace Plotvane::Demo
