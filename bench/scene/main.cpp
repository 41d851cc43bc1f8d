// What a frame of the scene costs: 300 pictures on five layers, all of them moving, under a moving camera;
// then the same while the scene changes by the transition that has most to do.
#include <thread>

#include "Bench.h"
#include "media/Media.h"
#include "nodes/ImageNode.h"
#include "nodes/SceneNodes.h"
#include "platform/audio/AudioMixer.h"
#include "platform/window/Window.h"
#include "scene/SceneTransitions.h"
#include "story/commands/Scene2D.h"
#include "story/commands/SceneTransition.h"

using namespace Plotvane;

namespace {

constexpr int Width = 720, Height = 1280, Pictures = 300, Files = 12, Frames = 200;

/// Soft discs of several colours.
class DiscFiles : public ResourceProvider {
 public:
  static std::string Path(int number) { return std::to_string(number % Files); }

 protected:
  void LoadDataImplementation(const std::string& path, const BytesCallback& onLoaded) override {
    constexpr int side = 256;
    const auto shade = static_cast<std::uint8_t>(std::stoi(path) * 255 / Files);
    Image image{.width = side, .height = side};
    for (int i = 0; i < side * side; ++i) {
      const int x = i % side - side / 2, y = i / side - side / 2;
      const int alpha = std::max(0, 255 - (x * x + y * y) / 64);
      image.pixels.insert(image.pixels.end(), {shade, 120, 200, static_cast<std::uint8_t>(alpha)});
    }
    onLoaded(EncodePng(image));
  }
};

struct Story {
  Drama::Scene2DData layout{Width, Height, {{"1", 0}, {"2", 0.3F}, {"3", 0.6F}, {"4", 1}, {"5", 1.5F}}, {}};
  std::shared_ptr<Chapter> chapter = std::make_shared<Chapter>();
};

Story MakeStory(Random& random) {
  Story story;
  auto& commands = story.chapter->states.emplace_back().commands;
  const auto add = [&]<class Kind>(Kind command) {
    commands.push_back(std::make_shared<Kind>(std::move(command)));
  };
  for (int i = 0; i < Pictures; ++i) {
    auto picture = std::make_shared<Scene2DNodes::ImageNode::Description>();
    picture->path = DiscFiles::Path(i);
    picture->layer = std::to_string(i % 5 + 1);
    picture->w = picture->h = random.Between(40, 200);
    story.layout.descriptions.push_back(picture);

    Commands::Scene2D::AddObject place;
    place.objectID = "picture " + std::to_string(i);
    place.descriptionID = picture->id;
    add(place);
    Commands::Scene2D::MoveObjectXY move;
    move.objectID = place.objectID;
    move.x = random.Between(0, Width);
    move.y = random.Between(0, Height);
    move.time = 20;
    add(move);
  }
  Commands::Scene2D::MoveCameraXY travel;
  travel.x = 200;
  travel.scale = 1.5F;
  travel.time = 20;
  add(travel);
  Commands::SceneTransition::WaterDrop drop;
  drop.startTime = 10;
  drop.time = 10;
  add(drop);
  return story;
}

}  // namespace

int main() {
  std::string error;
  const auto window =
      Bench::Need(Window::Open({.width = Width, .height = Height, .headless = true}, error), error);
  DiscFiles files;
  Scheduler scheduler;
  Workers workers(scheduler);
  AudioMixer mixer;
  Media media(files, scheduler, workers, mixer, &window->GetGraphics());
  Random random(1);
  Engine engine;
  const auto scene = CreateScene2D(engine, media, nullptr, random);
  const auto transitions = std::make_shared<SceneTransitions>(scene, media);
  engine.RegisterModule(scene);
  engine.RegisterModule(transitions);

  const Story story = MakeStory(random);
  scene->SetLayout(story.layout);
  engine.SetChapter(story.chapter);
  engine.Load(std::nullopt);
  while (engine.IsPreparing()) {
    scheduler.Step(0);
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }

  const auto play = [&](const std::string& what) {
    Bench::Times moving, drawing;
    Bench::Work work;
    for (int frame = -5; frame < Frames; ++frame) {
      if (frame == 0) work = {};
      const double stepped = Bench::Milliseconds([&] { engine.StepFrame({.seconds = 1 / 30.0F}); });
      const double drawn = Bench::Milliseconds([&] {
        scene->RenderTo(window->Screen());
        transitions->Draw(window->Screen());
        window->GetGraphics().ReadPixels(*window->Screen(), 0, 0, 1, 1);  // waits for the drawing
      });
      if (frame < 0) continue;
      moving.Add(stepped);
      drawing.Add(drawn);
    }
    const std::string note = Bench::Work::Note(work.Milliseconds() / Frames);
    moving.Print(what + ", one frame moved");
    drawing.Print("the same, one frame drawn", note);
  };
  play("scene of 300 moving pictures");
  engine.StepFrame({.seconds = 10 - Frames / 30.0F});
  play("the same scene in a transition");
}
