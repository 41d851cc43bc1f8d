#include <fstream>

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "TemporaryFolder.h"
#include "VirtualDisplay.h"
#include "platform/window/ShaderCache.h"

namespace Plotvane {
namespace {

struct ShaderCacheTest : testing::Test {
  Environment environment;

  ShaderCacheTest() {
    environment.Set("MESA_SHADER_CACHE_DIR", nullptr);
    environment.Set("MESA_SHADER_CACHE_DISABLE", nullptr);
  }
  static bool IsCacheDisabled() { return std::getenv("MESA_SHADER_CACHE_DISABLE") != nullptr; }
};

TEST_F(ShaderCacheTest, AllocatesDiskSpaceForWholeIndexFile) {
  const TemporaryFolder folder;
  PrepareShaderCache(folder.path);
  EXPECT_FALSE(IsCacheDisabled());
  struct stat indexFile {};
  ASSERT_EQ(stat((folder.path / "mesa_shader_cache/index").c_str(), &indexFile), 0);
  EXPECT_GT(indexFile.st_size, 1'000'000);
  constexpr int blockSize = 512;
  EXPECT_GE(indexFile.st_blocks * blockSize, indexFile.st_size) << "a part of the file has no disk space yet";
}

TEST_F(ShaderCacheTest, DisablesCacheIfIndexFileCannotBeCreated) {
  const TemporaryFolder folder;
  const std::filesystem::path file = folder.path / "file";
  std::ofstream(file) << "not a folder";
  PrepareShaderCache(file);
  EXPECT_TRUE(IsCacheDisabled());
}

}  // namespace
}  // namespace Plotvane
