#include <cstdlib>
#include <fstream>

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "TemporaryFolder.h"
#include "platform/window/ShaderCache.h"

namespace Plotvane {
namespace {

TEST(ShaderCache, HasItsRoomForGoodOrIsOff) {
  const auto isOff = [] { return std::getenv("MESA_SHADER_CACHE_DISABLE") != nullptr; };
  const auto forget = [] {
    unsetenv("MESA_SHADER_CACHE_DIR");
    unsetenv("MESA_SHADER_CACHE_DISABLE");
  };
  const auto prepareIn = [&](const std::filesystem::path& folder) {
    forget();
    PrepareShaderCache(folder);
  };
  const TemporaryFolder folder;
  prepareIn(folder.path);
  EXPECT_FALSE(isOff());
  struct stat table {};
  ASSERT_EQ(stat((folder.path / "mesa_shader_cache/index").c_str(), &table), 0);
  EXPECT_GT(table.st_size, 1'000'000);
  EXPECT_GE(table.st_blocks * 512, table.st_size) << "no part of it still waits for room";

  std::ofstream(folder.path / "file") << "in the way";
  prepareIn(folder.path / "file");
  EXPECT_TRUE(isOff());
  forget();
}

}  // namespace
}  // namespace Plotvane
