// What a video of 1280 x 720 costs in the scene, beside what the ffmpeg program needs to decode it.
#include <thread>

#include "Bench.h"
#include "TemporaryFolder.h"
#include "media/Media.h"
#include "nodes/SceneNodes.h"
#include "platform/audio/AudioMixer.h"
#include "platform/window/Window.h"
#include "resources/FileSystemResourceProvider.h"
#include "scene/VideoDescription.h"
#include "story/commands/Scene2D.h"
#include "video/VideoPlayers.h"

using namespace Plotvane;

namespace {

constexpr int Width = 1280, Height = 720, Frames = 300;
constexpr float FrameSeconds = 1 / 30.0F;

void Call(const std::string& command) {
  if (std::system(command.c_str()) != 0) std::exit(1);
}

}  // namespace

int main() {
  Bench::HideMessages();
  const TemporaryFolder folder;
  const std::string clip = folder.path / "clip.mp4";
  // Moves all over, as filmed pictures do.
  Call(
      "ffmpeg -v error -f lavfi -i testsrc2=s=1280x720:r=30:d=10,noise=alls=8:allf=t -pix_fmt yuv420p -b:v "
      "4M " +
      clip);
  for (const auto& [what, options] : {std::pair{"ffmpeg decodes a picture of 1280 x 720", ""},
                                      {"the same, converted for drawing", "-vf format=rgba "}}) {
    Bench::Times times;
    for (int i = 0; i < 3; ++i) {
      times.Add(Bench::Milliseconds(
                    [&] { Call("ffmpeg -nostdin -v error -i " + clip + " " + options + "-f null -"); }) /
                Frames);
    }
    times.Print(what);
  }

  std::string error;
  const auto window =
      Bench::Need(Window::Open({.width = Width, .height = Height, .headless = true}, error), error);
  FileSystemResourceProvider files(folder.path);
  Scheduler scheduler;
  Workers workers(scheduler);
  AudioMixer mixer;
  Media media(files, scheduler, workers, mixer, &window->GetGraphics());
  VideoPlayers videos({.output = {window->GetGraphics(), mixer}, .cacheFolder = folder.path});
  Random random(1);
  Engine engine;
  const auto scene = CreateScene2D(engine, media, nullptr, random, &videos);
  engine.RegisterModule(scene);
  scene->SetLayout({Width, Height, {{"front", 1}}, {}});
  const auto chapter = std::make_shared<Chapter>();
  const auto video = std::make_shared<Commands::Scene2D::Video>();
  video->path = "clip.mp4";
  video->layer = "front";
  chapter->states.emplace_back().commands.push_back(video);
  engine.SetChapter(chapter);
  engine.Load(std::nullopt);

  Bench::Times times;
  Bench::Work work;
  auto next = std::chrono::steady_clock::now();
  for (int frame = -30; frame < Frames; ++frame) {
    if (frame == 0) work = {};
    const double taken = Bench::Milliseconds([&] {
      scheduler.Step(FrameSeconds);
      engine.StepFrame({.seconds = FrameSeconds, .screenWidth = Width, .screenHeight = Height});
      videos.Update(FrameSeconds);
      window->GetGraphics().BeginFrame();
      scene->RenderTo(window->Screen());
      window->GetGraphics().EndFrame();
      window->GetGraphics().ReadPixels(*window->Screen(), 0, 0, 1, 1);  // waits for the drawing
    });
    if (frame >= 0) times.Add(taken);
    std::this_thread::sleep_until(next += std::chrono::microseconds(33333));
  }
  times.Print("a frame of the scene with that video", Bench::Work::Note(work.Milliseconds() / Frames));
}
