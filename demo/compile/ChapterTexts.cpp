// How a chapter's lines become texts, options and dialogs.

#include <algorithm>

#include "ChapterWriter.h"
#include "base/Utf.h"
#include "story/Commands.h"

namespace Plotvane::Compile {

std::string ChapterWriter::PlaceOf(const Line& line) const {
  const auto has = [&](const Section& section) {
    return std::ranges::any_of(section.lines, [&](const Line& each) { return &each == &line; });
  };
  return (std::ranges::any_of(script.sections, has) ? script : story.stages).PlaceOf(line);
}

void ChapterWriter::Remind(const Line& line, const std::string& what) {
  reminders.push_back(PlaceOf(line) + ": " + what);
}

std::string ChapterWriter::TextOf(const Line& line, std::size_t start) {
  readLine = &line;
  const bool isTranslated = line.translations.contains(language);
  if (!isTranslated) untranslated.push_back(PlaceOf(line));
  const std::string head = line.text.substr(0, start);
  if (isTranslated && line.In(language).starts_with(head + ' '))
    throw Mistake("The reader would see \"" + head + "\": a translation has the text alone");
  std::string text(Trimmed(std::string_view(line.In(language)).substr(isTranslated ? 0 : start)));
  if (text.empty()) throw Mistake("There is nothing to read here");
  for (std::size_t at; (at = text.find("<br>")) != text.npos;) text.replace(at, 4, "\n");
  story.CheckText(text, memory);
  if (text.find(" # ") != text.npos) Remind(line, "The reader sees this remark: it needs a line of its own");
  // Where a text isn't translated, this was told already.
  const bool isNew = isTranslated || language == Languages.front();
  const auto isUnseen = [&](char32_t letter) {
    // Some keyboards put a sign behind a heart that says how to draw it.
    const bool isSign = letter == U'\n' || (letter >= 0xFE00 && letter <= 0xFE0F);
    return !isSign && !story.font->Has(letter);
  };
  if (isNew && std::ranges::any_of(ToUtf32(text), isUnseen)) unseen.push_back(PlaceOf(line));
  return text;
}

void ChapterWriter::WriteText(std::string_view speaker, const Line& line, std::size_t textStart, bool waits) {
  std::string name;
  if (!speaker.empty()) {
    const auto found = story.speakers.find(speaker);
    if (found == story.speakers.end()) throw Mistake("There is no speaker \"" + std::string(speaker) + "\"");
    name = found->second.In(language);
  }
  // Each setting of it lets the mouth move once more.
  if (story.names.HasVariable(std::string(speaker), "says", part.objects))
    SetVariable(speaker, "says", "line");
  const std::string text = TextOf(line, textStart);
  if (waits && part.now == part.beatStart) {
    auto& content = Add<Commands::Content>();
    content.speaker = name;
    content.text = text;
    return EndBeat();
  }
  auto& shown = Add<Commands::UI::Text>();
  shown.speaker = name;
  shown.text = text;
  if (waits) {
    // The player shows a `Content` at the beginning of its beat, before the pause.
    Add<Commands::UI::WaitInput>();
    return EndBeat();
  }
  // The options appear when the line has been typed out.
  part.now += 0.3f + static_cast<float>(Utf16Length(text)) / 100;
  part.readAt = part.now + 0.5f;
}

void ChapterWriter::WriteChoice(const Line& line) {
  const auto colon = line.text.find(':');
  if (colon == std::string::npos) throw Mistake("Write: ? NAME: TEXT");
  std::string_view head = std::string_view(line.text).substr(1, colon - 1);
  const bool hasPrice = !head.empty() && head[0] >= '0' && head[0] <= '9';
  int price = 0;
  if (hasPrice && (!SetFromText(ValueTypeOf<int>(), &price, TakeWord(head), story.types) || price == 0))
    throw Mistake("A price is a whole number of rubies: ?12 NAME: TEXT");
  const std::string_view target = TakeWord(head);
  auto& choice = price > 0 ? Add<Commands::UI::PremiumChoice>() : Add<Commands::UI::Choice>();
  choice.nextID = StateId(target);
  choice.purchaseID = price > 0 ? std::string(target) : *choice.nextID;
  if (!head.empty()) {
    if (TakeWord(head) != "if" || head.empty()) throw Mistake("Write: ? NAME if CONDITION: TEXT");
    choice.condition = head;
  }
  choice.text = TextOf(line, colon + 1);
  if (price > 0) Note(offers, choice.purchaseID, {price, script.file, line.number});
}

void ChapterWriter::CheckChoices(const Line& last) {
  bool isFree = false, isSure = false;
  for (const CommandPtr& command : state->commands) {
    const auto* choice = dynamic_cast<const Commands::UI::Choice*>(command.get());
    if (!choice || dynamic_cast<const Commands::UI::PremiumChoice*>(choice)) continue;
    isFree = true;
    isSure = isSure || choice->condition.empty();
  }
  if (!isFree) throw Mistake("Whoever has no rubies can't go on: let one of these options cost nothing");
  if (!isSure) Remind(last, "Each free option has a condition: when none holds, the story doesn't go on");
}

void ChapterWriter::WritePopup(const Line& line) {
  const bool asks = line.text.starts_with("yesno");
  if (!asks && part.beatStart > 0 && !part.isAnnounced)
    throw Mistake("Auto mode ends with the part in which a popup stands: let this begin a part of its own");
  const std::string words = TextOf(line, 5);
  const auto parts = Split(words, '|');
  if (parts.size() != 2 || parts[1].empty())
    throw Mistake(asks ? "Write: yesno TITLE | TEXT" : "Write: popup TITLE | TEXT");
  const std::string text(parts[1]);
  part.now = std::max(part.now, part.busyUntil);
  if (asks) {
    auto& question = Add<Commands::UI::PopupYesNo>();
    question.title = parts[0];
    question.text = text;
    if (!line.translations.contains("yes") || !line.translations.contains("no"))
      throw Mistake("Below this must stand, indented: yes NAME, and no NAME");
    question.nextYesID = StateId(line.In("yes"));
    question.nextNoID = StateId(line.In("no"));
  } else {
    auto& popup = Add<Commands::UI::Popup>();
    popup.title = parts[0];
    popup.text = text;
  }
  EndBeat();
}

}  // namespace Plotvane::Compile
