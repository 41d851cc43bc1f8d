#include "Story.h"

#include "Expressions.h"
#include "base/Assets.h"
#include "platform/text/Markup.h"
#include "story/Commands.h"

namespace Plotvane::Compile {

void Note(std::map<std::string, Offer>& offers, const std::string& name, const Offer& offer) {
  const Offer& first = offers.emplace(name, offer).first->second;
  if (first.rubies == offer.rubies) return;
  throw Mistake("\"" + name + "\" costs " + std::to_string(first.rubies) + " rubies in " +
                first.file.filename().string() + ":" + std::to_string(first.line) +
                ": write the same price here")
      .At(offer.file, offer.line);
}

void Story::Check(const Command& command, const Memory& known) const {
  const RecordType& type = *types.Find(typeid(command));
  const std::string condition = TextIn(type, dynamic_cast<const void*>(&command), "condition");
  const auto* assignment = dynamic_cast<const Commands::Expression*>(&command);
  const Question question = assignment          ? ReadAssignment(assignment->expression)
                            : condition.empty() ? Question()
                                                : ReadCondition(condition);
  for (const std::string& name : question.names) CheckName(name, known);
  for (const auto& [name, value] : question.comparisons) known.Check(name, value);
  const auto* jump = dynamic_cast<const Commands::UI::JumpToChapter*>(&command);
  if (jump && !memories.contains(jump->chapterId))
    throw Mistake("story.txt has no chapter \"" + jump->chapterId + "\"");
  const auto* change = dynamic_cast<const Commands::SceneTransition::Shader*>(&command);
  if (change && !std::filesystem::is_regular_file(AssetPath("shaders/" + change->name + ".glsl")))
    throw Mistake("The player has no shader \"" + change->name + "\"");
  const auto* taps = dynamic_cast<const Commands::QTE::Count*>(&command);
  if (taps && (taps->count < 1 || taps->time <= 0))
    throw Mistake("This game is over before it begins: write taps 12 time=5 -> WON else LOST");
}

void Story::CheckName(const std::string& name, const Memory& known) const {
  asked.insert(name);
  if (name == "true" || name == "false" || known.Has(name)) return;
  if (memory.Has(name)) {
    throw Mistake(
        "This chapter never knows " + name +
        ": each season begins anew, and a jump to another chapter forgets what was decided before it");
  }
  throw Mistake("Nothing is remembered as " + name + "; a text stands in quotes: \"" + name + "\"");
}

void Story::CheckText(std::string_view text, const Memory& known) const {
  const MarkedText marked = ParseMarkup(std::string(text) + ' ');
  const MarkupSpan& last = marked.spans.back();
  if (last.bold || last.italic || last.size || last.color)
    throw Mistake("A tag stays open: <i> ends with </i>");
  std::string_view rest = marked.plain;
  for (std::size_t at; (at = rest.find('<')) != rest.npos;) {
    rest.remove_prefix(at + 1);
    constexpr std::string_view variable = "variable ";
    const std::size_t end = rest.find("/>");
    if (rest.starts_with(variable) && end != rest.npos) {
      const std::string name(Trimmed(rest.substr(variable.size(), end - variable.size())));
      CheckName(name, known);
    } else if (rest[0] == '/' || std::isalpha(static_cast<unsigned char>(rest[0])) != 0) {
      throw Mistake("The reader would see \"<" + std::string(rest.substr(0, rest.find_first_of(" >"))) +
                    "\": there are <b>, <i>, <size=N>, <color=NAME>, <br> and <variable NAME/>");
    }
  }
}

}  // namespace Plotvane::Compile
