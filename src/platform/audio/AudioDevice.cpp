#include "platform/audio/AudioDevice.h"

#include <string>
#include <string_view>

#include <SDL.h>
#include <dlfcn.h>

#include "base/Log.h"
#include "platform/audio/AudioMixer.h"

namespace Plotvane {
namespace {

void SayNothing(const char*, int, const char*, int, const char*, ...) {}

/// Where there is no sound card, ALSA writes a page about it: our one line is enough.
void SilenceAlsa() {
  using SetHandler = int (*)(decltype(&SayNothing));
  const auto setHandler = reinterpret_cast<SetHandler>(dlsym(RTLD_DEFAULT, "snd_lib_error_set_handler"));
  if (setHandler) setHandler(SayNothing);
}

SDL_AudioDeviceID Open(AudioMixer& mixer) {
  SDL_AudioSpec wanted{};
  wanted.freq = mixer.SampleRate();
  wanted.format = AUDIO_F32SYS;
  wanted.channels = 2;
  wanted.samples = 1024;
  wanted.userdata = &mixer;
  wanted.callback = [](void* user, Uint8* out, int size) {
    static_cast<AudioMixer*>(user)->Render(reinterpret_cast<float*>(out),
                                           static_cast<std::size_t>(size) / (2 * sizeof(float)));
  };
  return SDL_OpenAudioDevice(nullptr, 0, &wanted, nullptr, 0);
}

SDL_AudioDeviceID Start(AudioMixer& mixer) {
  SilenceAlsa();
  SDL_AudioDeviceID device = 0;
  if (SDL_InitSubSystem(SDL_INIT_AUDIO) == 0) device = Open(mixer);
  if (device == 0) {
    Log::Warning(std::string("No sound device, the story plays silently: ") + SDL_GetError());
    SDL_QuitSubSystem(SDL_INIT_AUDIO);
    // SDL has no other way to choose a driver for a subsystem that it counts.
    SDL_SetHintWithPriority(SDL_HINT_AUDIODRIVER, "dummy", SDL_HINT_OVERRIDE);
    if (SDL_InitSubSystem(SDL_INIT_AUDIO) == 0) device = Open(mixer);
  }
  if (device != 0) SDL_PauseAudioDevice(device, 0);
  return device;
}

}  // namespace

AudioDevice::AudioDevice(AudioMixer& mixer)
    : device(std::async(std::launch::async, [&mixer] { return Start(mixer); })) {}

AudioDevice::~AudioDevice() {
  if (device.get() != 0) SDL_CloseAudioDevice(device.get());
  SDL_QuitSubSystem(SDL_INIT_AUDIO);
}

bool AudioDevice::IsAudible() const {
  if (device.get() == 0) return false;
  const char* const driver = SDL_GetCurrentAudioDriver();
  return driver && std::string_view(driver) != "dummy";
}

void AudioDevice::SetPaused(bool paused) {
  if (device.get() != 0) SDL_PauseAudioDevice(device.get(), paused ? 1 : 0);
}

}  // namespace Plotvane
