// What pictures and sounds cost: decoding, loading a state full of large pictures, mixing.

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <random>
#include <thread>

#include <sndfile.h>
#include <turbojpeg.h>
#include <webp/encode.h>

#include "media/TextureLoader.h"
#include "platform/window/Window.h"
#include "resources/FileSystemResourceProvider.h"

using namespace Plotvane;

namespace {

double Milliseconds(const std::function<void()>& work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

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

void Write(const std::filesystem::path& path, const std::uint8_t* data, std::size_t size) {
  std::ofstream(path, std::ios::binary)
      .write(reinterpret_cast<const char*>(data), static_cast<std::streamsize>(size));
}

void WritePictures(const std::filesystem::path& folder, const Image& image) {
  SavePng(image, folder / "picture.png");
  unsigned char* out = nullptr;
  unsigned long size = 0;
  const tjhandle encoder = tjInitCompress();
  tjCompress2(encoder, image.pixels.data(), image.width, 0, image.height, TJPF_RGBA, &out, &size, TJSAMP_420,
              90, 0);
  Write(folder / "picture.jpg", out, size);
  tjFree(out);
  tjDestroy(encoder);
  std::uint8_t* webp = nullptr;
  const std::size_t webpSize =
      WebPEncodeRGBA(image.pixels.data(), image.width, image.height, 4 * image.width, 90, &webp);
  Write(folder / "picture.webp", webp, webpSize);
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

/// One frame of a program that draws while it loads.
double PlayFrame(Window& window, Scheduler& scheduler) {
  constexpr double length = 1000.0 / 30;
  const double time = Milliseconds([&] {
    scheduler.Step(length / 1000);
    Graphics& graphics = window.GetGraphics();
    graphics.Blit(graphics.White(), window.Screen());
    graphics.ReadPixels(*window.Screen(), 0, 0, 1, 1);
  });
  std::this_thread::sleep_for(std::chrono::duration<double, std::milli>(std::max(0.0, length - time)));
  return time;
}

void LoadState(Window& window, const std::filesystem::path& folder, const std::string& name) {
  Scheduler scheduler;
  Workers workers(scheduler);
  FileSystemResourceProvider provider(folder);
  AudioMixer mixer;
  Media media(provider, scheduler, workers, mixer, &window.GetGraphics());
  double atRest = 0, loading = 0;
  for (int i = 0; i < 30; ++i) atRest = std::max(atRest, PlayFrame(window, scheduler));
  std::vector<TexturePtr> textures;
  const double total = Milliseconds([&] {
    for (int i = 0; i < 10; ++i) {
      TextureLoader::Load(media, name, [&](TexturePtr texture) { textures.push_back(std::move(texture)); });
    }
    while (textures.size() < 10) loading = std::max(loading, PlayFrame(window, scheduler));
  });
  std::printf("%-44s %8.1f ms, longest frame %.1f ms, at rest %.1f ms\n", ("load ten of " + name).c_str(),
              total, loading, atRest);
}

void Mix(const std::filesystem::path& song, AudioFormat format) {
  AudioMixer mixer;
  std::string error;
  AudioClip::Pointer clip;
  const std::string name = song.filename().string();
  const double opened = Milliseconds([&] { clip = AudioClip::Stream(song, format, "song", error); });
  std::vector<std::unique_ptr<AudioSource>> sources;
  const double started = Milliseconds([&] {
    for (int i = 0; i < 4; ++i) {
      sources.push_back(std::make_unique<AudioSource>(mixer));
      sources.back()->SetClip(clip);
      sources.back()->SetLoop(true);
      sources.back()->Play();
    }
  });
  std::vector<float> block(2 * 1024);
  double longest = 0;
  const double mixed = Milliseconds([&] {
    for (int i = 0; i < 10 * 48000 / 1024; ++i) {
      longest = std::max(longest, Milliseconds([&] { mixer.Render(block.data(), 1024); }));
    }
  });
  std::printf("%-44s %8.1f ms\n", ("open " + name).c_str(), opened);
  std::printf("%-44s %8.1f ms\n", "start it four times", started);
  std::printf("%-44s %8.2f %% of a core, longest block %.2f ms of 21\n", "mix four streams of it",
              mixed / 100, longest);
}

}  // namespace

int main() {
  const std::filesystem::path folder = std::filesystem::temp_directory_path() / "plotvane-bench-media";
  std::filesystem::create_directories(folder);
  WritePictures(folder, Paint(2048));
  for (const char* name : {"picture.png", "picture.jpg", "picture.webp"}) {
    std::ifstream in(folder / name, std::ios::binary);
    const Bytes file{std::istreambuf_iterator<char>(in), {}};
    const double time = Milliseconds([&] {
      for (int i = 0; i < 5; ++i) TextureLoader::Decode(file);
    });
    std::printf("%-44s %8.1f ms\n", (std::string("decode 2048 x 2048 ") + name).c_str(), time / 5);
  }
  std::string error;
  if (const auto window = Window::Open({.headless = true}, error)) {
    for (const char* name : {"picture.png", "picture.jpg", "picture.webp"}) LoadState(*window, folder, name);
  } else {
    std::printf("%s\n", error.c_str());
  }
  WriteSong(folder / "song.ogg", SF_FORMAT_OGG | SF_FORMAT_VORBIS, 4);
  WriteSong(folder / "song.mp3", SF_FORMAT_MPEG | SF_FORMAT_MPEG_LAYER_III, 4);
  Mix(folder / "song.ogg", AudioFormat::OggVorbis);
  Mix(folder / "song.mp3", AudioFormat::Mp3);
  std::filesystem::remove_all(folder);
}
