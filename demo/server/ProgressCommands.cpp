#include <algorithm>

#include "CommandContext.h"

namespace Plotvane::Demo {

using namespace Records;

namespace {

/// Bonus for finishing a chapter.
constexpr std::int32_t ChapterRubies = 2;

/// Chapter and save slot that a command is about.
struct ChapterRef {
  std::int32_t drama = 0, episode = 0, chapter = 0, slot = 0;
};
template <class Command>
ChapterRef ParseChapterRef(const Command& command) {
  return {CommandContext::ParseNumber(command.drama_id), CommandContext::ParseNumber(command.episode_id),
          CommandContext::ParseNumber(command.chapter_id), CommandContext::ParseNumber(command.save_slot)};
}

/// Returns the save of the episode in the player's current language, or the end of the list. Each episode has
/// one save per slot and language.
auto FindProgress(CommandContext& context, const ChapterRef& ref) {
  auto& records = context.account.progress;
  return std::ranges::find_if(records, [&](const ProgressRecord& record) {
    return record.drama_id == ref.drama && record.episode_id == ref.episode && record.save_slot == ref.slot &&
           record.language_id == context.account.status.lang;
  });
}

void SaveProgress(CommandContext& context) {
  const auto save = context.Read<SaveProgressCommand>();
  const ChapterRef ref = ParseChapterRef(save);
  const ProgressRecord record{.drama_id = ref.drama,
                              .episode_id = ref.episode,
                              .story_id = CommandContext::ParseNumber(save.story_id),
                              .language_id = context.account.status.lang,
                              .chapter_id = ref.chapter,
                              .command_id = CommandContext::ParseNumber(save.command_id),
                              .save_slot = ref.slot,
                              .point = CommandContext::ParseNumber(save.point),
                              .data = save.data};
  const auto previous = FindProgress(context, ref);
  if (previous != context.account.progress.end()) {
    *previous = record;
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

/// Opening a chapter costs a ticket, but only once. The first chapter of an episode is free.
void OpenChapter(CommandContext& context) {
  const ChapterRef ref = ParseChapterRef(context.Read<Command050008>());
  if (ref.chapter <= 1) return;
  const std::string chapter = std::to_string(ref.episode) + "/" + std::to_string(ref.chapter);
  auto& openedChapters = context.account.openedChapters;
  if (std::ranges::count(openedChapters, chapter) > 0) return;
  context.Pay(AssetGroup::Ticket, 1);
  openedChapters.push_back(chapter);
}

/// Sets the episode's save to the start of the chapter.
void MoveSaveTo(CommandContext& context, const ChapterRef& ref) {
  const auto save = FindProgress(context, ref);
  if (save == context.account.progress.end()) return;
  save->chapter_id = ref.chapter;
  save->point = ref.chapter - 1;
}

void RestartChapter(CommandContext& context) {
  const ChapterRef ref = ParseChapterRef(context.Read<Command050009>());
  if (ref.chapter > 1) context.Pay(AssetGroup::Ticket, 1);
  MoveSaveTo(context, ref);
}

void JumpToChapter(CommandContext& context) {
  MoveSaveTo(context, ParseChapterRef(context.Read<JumpToChapterCommand>()));
}

void ResetProgress(CommandContext& context) {
  const auto command = context.Read<ResetGameProgressCommand>();
  const auto save = FindProgress(context, {.drama = CommandContext::ParseNumber(command.drama_id),
                                           .episode = CommandContext::ParseNumber(command.episode_id),
                                           .slot = CommandContext::ParseNumber(command.save_slot)});
  if (save != context.account.progress.end()) context.account.progress.erase(save);
}

/// Gives the bonus only the first time that the player finishes the chapter.
void EndChapter(CommandContext& context) {
  const auto command = context.Read<EndChapterCommand>();
  const std::int32_t episode = CommandContext::ParseNumber(command.episode_id),
                     chapter = CommandContext::ParseNumber(command.chapter_id);
  const std::string key = std::to_string(episode) + "/" + std::to_string(chapter);
  auto& finishedChapters = context.account.finishedChapters;
  if (std::ranges::count(finishedChapters, key) > 0 || !context.HasChapter(episode, chapter)) return;
  finishedChapters.push_back(key);
  context.account.status.ruby += ChapterRubies;
  context.Respond(ChapterEndBonus{BonusAmount{.ruby = ChapterRubies}});
}

void SetNickname(CommandContext& context) {
  const auto command = context.Read<NicknameCommand>();
  const std::int32_t drama = CommandContext::ParseNumber(command.drama_id);
  std::erase_if(context.account.nicknames,
                [&](const DramaNickname& nickname) { return nickname.drama_id == drama; });
  context.account.nicknames.push_back({.drama_id = drama, .nickname = command.nickname});
}

void ListNicknames(CommandContext& context) {
  context.Respond(context.account.nicknames);
}

}  // namespace

const Commands ProgressCommands{
    {"050004", SaveProgress}, {"050005", ListProgress},   {"050006", ResetProgress},
    {"050008", OpenChapter},  {"050009", RestartChapter}, {"050014", ListNicknames},
    {"050015", SetNickname},  {"050017", EndChapter},     {"050019", JumpToChapter},
};

}  // namespace Plotvane::Demo
