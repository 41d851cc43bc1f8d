// What pictures and sounds cost: decoding, loading a state full of large pictures, mixing.
#include <cmath>
#include <random>
#include <thread>

#include <sndfile.h>
#include <turbojpeg.h>
#include <webp/encode.h>

#include "Bench.h"
#include "TemporaryFolder.h"
#include "media/TextureLoader.h"
#include "platform/files/Files.h"
#include "platform/window/Window.h"
#include "resources/FileSystemResourceProvider.h"

using namespace Plotvane;
using Bench::Measure;
using Bench::Milliseconds;

namespace {

/// Waves with some grain: packs about as well as a painted background.
Image Paint(int side) {
  Image image;
  image.width = image.height = side;
  std::mt19937 random(1);
  for (int y = 0; y < side; ++y) {
    for (int x = 0; x < side; ++x) {
      const auto wave = [&](double scale) {
        return static_cast<std::uint8_t>(120 + 100 * std::sin((x + 2 * y) / scale) + random() % 6);
      };
      image.pixels.insert(image.pixels.end(), {wave(90), wave(170), wave(310), 255});
    }
  }
  return image;
}

void WritePictures(const std::filesystem::path& folder, const Image& image) {
  SavePng(image, folder / "picture.png");
  unsigned char* out = nullptr;
  unsigned long size = 0;
  const tjhandle encoder = tjInitCompress();
  tjCompress2(encoder, image.pixels.data(), image.width, 0, image.height, TJPF_RGBA, &out, &size, TJSAMP_420,
              90, 0);
  Files::Write(folder / "picture.jpg", {out, size});
  tjFree(out);
  tjDestroy(encoder);
  std::uint8_t* webp = nullptr;
  const std::size_t webpSize =
      WebPEncodeRGBA(image.pixels.data(), image.width, image.height, 4 * image.width, 90, &webp);
  Files::Write(folder / "picture.webp", {webp, webpSize});
  WebPFree(webp);
}

void WriteSong(const std::filesystem::path& path, int format, int minutes) {
  SF_INFO info{.samplerate = 44100, .channels = 2, .format = format};
  SNDFILE* file = sf_open(path.c_str(), SFM_WRITE, &info);
  std::vector<float> second(2 * 44100);
  for (std::size_t i = 0; i < second.size(); ++i)
    second[i] = 0.3f * std::sin(static_cast<float>(i / 2) * 0.05f);
  for (int i = 0; i < 60 * minutes; ++i)
    sf_write_float(file, second.data(), static_cast<sf_count_t>(second.size()));
  sf_close(file);
}

/// Loads ten pictures while frames are drawn.
void LoadState(Window& window, const std::filesystem::path& folder, const std::string& name) {
  Scheduler scheduler;
  Workers workers(scheduler);
  FileSystemResourceProvider provider(folder);
  AudioMixer mixer;
  Media media(provider, scheduler, workers, mixer, &window.GetGraphics());
  std::vector<TexturePtr> textures;
  Bench::Times total, frames;
  total.Add(Milliseconds([&] {
    for (int i = 0; i < 10; ++i) {
      TextureLoader::Load(media, name, [&](TexturePtr texture) { textures.push_back(std::move(texture)); });
    }
    while (textures.size() < 10) {
      const double time = Milliseconds([&] {
        scheduler.Step(1 / 30.0);
        Graphics& graphics = window.GetGraphics();
        graphics.Blit(graphics.White(), window.Screen());
        graphics.ReadPixels(*window.Screen(), 0, 0, 1, 1);  // waits for the drawing
      });
      frames.Add(time);
      std::this_thread::sleep_for(std::chrono::duration<double, std::milli>(1000.0 / 30 - time));
    }
  }));
  total.Print("load ten of " + name);
  frames.Print("  a frame meanwhile");
}

void Mix(const std::filesystem::path& song, AudioFormat format) {
  const std::string name = song.filename().string();
  AudioMixer mixer;
  std::string error;
  AudioClip::Pointer clip;
  Measure("open " + name, 5, [&] { clip = AudioClip::Stream(song, format, "song", error); });
  std::vector<std::unique_ptr<AudioSource>> sources;
  for (int i = 0; i < 4; ++i) {
    sources.push_back(std::make_unique<AudioSource>(mixer));
    sources.back()->SetClip(clip);
    sources.back()->SetLoop(true);
    sources.back()->Play();
  }
  std::vector<float> block(2 * 1024);
  Measure("mix 21 ms of four streams of it", 500, [&] { mixer.Render(block.data(), 1024); });
}

}  // namespace

int main() {
  const TemporaryFolder temporary;
  const std::filesystem::path& folder = temporary.path;
  WritePictures(folder, Paint(2048));
  const char* const pictures[] = {"picture.png", "picture.jpg", "picture.webp"};
  for (const std::string name : pictures) {
    const Bytes file = Files::Read(folder / name).value();
    Measure("decode 2048 x 2048 " + name, 5, [&] { TextureLoader::Decode(file); });
  }
  std::string error;
  const auto window = Bench::Need(Window::Open({.headless = true}, error), error);
  for (const std::string name : pictures) LoadState(*window, folder, name);
  WriteSong(folder / "song.ogg", SF_FORMAT_OGG | SF_FORMAT_VORBIS, 4);
  WriteSong(folder / "song.mp3", SF_FORMAT_MPEG | SF_FORMAT_MPEG_LAYER_III, 4);
  Mix(folder / "song.ogg", AudioFormat::OggVorbis);
  Mix(folder / "song.mp3", AudioFormat::Mp3);
}
