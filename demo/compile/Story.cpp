#include "Story.h"

#include "Expressions.h"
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

void Story::Check(const Command& command) const {
  const RecordType& type = *types.Find(typeid(command));
  const std::string condition = TextIn(type, dynamic_cast<const void*>(&command), "condition");
  if (!condition.empty()) CheckRemembered(NamesInCondition(condition));
  if (const auto* assignment = dynamic_cast<const Commands::Expression*>(&command))
    CheckRemembered(NamesInAssignment(assignment->expression));
  const auto* jump = dynamic_cast<const Commands::UI::JumpToChapter*>(&command);
  if (jump && !chapters.contains(jump->chapterId))
    throw Mistake("story.txt has no chapter \"" + jump->chapterId + "\"");
}

void Story::CheckRemembered(const std::set<std::string>& names) const {
  for (const std::string& name : names) {
    if (name == "true" || name == "false" || remembered.contains(name)) continue;
    throw Mistake("Nothing is remembered as " + name + "; a text stands in quotes: \"" + name + "\"");
  }
}

void Story::CheckText(std::string_view text) const {
  constexpr std::string_view tag = "<variable";
  for (std::size_t at; (at = text.find(tag)) != text.npos;) {
    text.remove_prefix(at + tag.size());
    const std::size_t end = text.find("/>");
    if (end == text.npos) throw Mistake("Write: <variable NAME/>");
    const std::string_view name = Trimmed(text.substr(0, end));
    if (!remembered.contains(name)) throw Mistake("Nothing is remembered as " + std::string(name));
  }
}

}  // namespace Plotvane::Compile
