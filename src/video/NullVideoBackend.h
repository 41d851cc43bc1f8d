#pragma once

#include "video/NativeVideoPlayer.h"

namespace Plotvane {

/// A backend that can't play any video. It is never selected, and only serves as a template for new backends.
class NullVideoBackend : public NativeVideoPlayer::IBackend {
 public:
  static bool IsAvailable() { return false; }

  std::string_view TypeName() const override { return "NullVideoBackend"; }
  TexturePtr GetTexture() override { return nullptr; }
  bool LoadLocal(const std::string& /*path*/, bool /*loop*/) override { return false; }
  bool LoadUrl(const std::string& /*url*/, bool /*loop*/) override { return false; }
  bool LoadData(ByteView /*bytes*/, bool /*loop*/) override { return false; }
  bool IsReady() override { return false; }
  void SetVolume(float) override {}
  void Play() override {}
  void Pause() override {}
  void Stop() override {}
  void Update(double) override {}
  void Release() override {}
};

}  // namespace Plotvane
