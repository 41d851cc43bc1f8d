// What it costs to read a very long chapter, beside a general reader that gets the same data as MessagePack.
#include <nlohmann/json.hpp>

#include "Bench.h"
#include "story/Commands.h"
#include "story/DramaLoader.h"
#include "story/StoryRecords.h"

namespace {

using namespace Plotvane;

/// Lines of dialogue, each with a movement.
Chapter MakeChapter(int lines) {
  Chapter chapter;
  for (int i = 0; i < lines; ++i) {
    if (i % 50 == 0) chapter.states.emplace_back();
    auto line = std::make_shared<Commands::Content>();
    line->speaker = i % 2 ? "Ann" : "Boris";
    line->text = "Line " + std::to_string(i) + ": the lamp went out, and the whole coast held its breath.";
    auto move = std::make_shared<Commands::Scene2D::MoveObjectXY>();
    move->objectID = i % 2 ? "ann" : "boris";
    move->x = static_cast<float>(i);
    move->time = line->startTime = 0.5f;
    chapter.states.back().commands.insert(chapter.states.back().commands.end(), {move, line});
  }
  return chapter;
}

nlohmann::json ToJson(const Chapter& chapter) {
  nlohmann::json states;
  for (const Chapter::CommandState& state : chapter.states) {
    nlohmann::json commands;
    for (const CommandPtr& command : state.commands) {
      nlohmann::json json;
      const auto put = [&]<class T>(const T& record) {
        ForEachField<T>([&](const auto& field) { json[std::string(field.name)] = record.*field.member; });
      };
      if (auto* line = dynamic_cast<Commands::Content*>(command.get())) put(*line);
      if (auto* move = dynamic_cast<Commands::Scene2D::MoveObjectXY*>(command.get())) put(*move);
      commands.push_back(std::move(json));
    }
    states.push_back({{"id", state.id}, {"commands", std::move(commands)}});
  }
  return {{"id", chapter.id}, {"states", std::move(states)}};
}

}  // namespace

int main() {
  RecordTypes types;
  RegisterStoryRecords(types);
  const DramaLoader loader(types);
  const BinarySerializer serializer(types);
  using Compression = BinarySerializer::Compression;

  const Chapter chapter = MakeChapter(55'000);
  const Bytes plain = serializer.Serialize(chapter, {.compression = Compression::None}).value();
  const Bytes packed = serializer.Serialize(chapter).value();
  const Bytes messagePack = nlohmann::json::to_msgpack(ToJson(chapter));

  const auto measure = [](const char* what, const Bytes& file, const std::function<bool()>& work) {
    const auto check = [&] {
      if (!work()) std::abort();
    };
    Bench::Measure(what, 7, check, std::to_string(file.size() / 1'000'000) + " MB");
  };
  measure("chapter file into records", plain, [&] { return loader.LoadChapter(plain).has_value(); });
  measure("the same, zlib", packed, [&] { return loader.LoadChapter(packed).has_value(); });
  measure("the same as MessagePack by nlohmann-json", messagePack,
          [&] { return !nlohmann::json::from_msgpack(messagePack).empty(); });
  measure("writing the chapter file", plain,
          [&] { return serializer.Serialize(chapter, {.compression = Compression::None}).has_value(); });
}
