#include <gmock/gmock.h>

#include "TemporaryFolder.h"
#include "api/DeviceId.h"

namespace Plotvane {
namespace {

TEST(DeviceId, CreatesIdsOnceAndStoresThem) {
  TemporaryFolder folder;
  std::string uuid, guid;
  {
    Settings settings(folder.path / "settings.json");
    settings.SetString("guid", "");
    EXPECT_EQ(DeviceId::GetUuid(settings), "");
    uuid = DeviceId::GetOrCreateUuid(settings);
    guid = DeviceId::GetOrCreateGuid(settings);
    EXPECT_THAT(uuid, testing::MatchesRegex("[0-9a-f]{32}"));
    EXPECT_NE(uuid, guid);
    EXPECT_EQ(DeviceId::GetUuid(Settings(folder.path / "settings.json")), uuid)
        << "must be stored immediately, not when the settings are closed";
  }
  Settings settings(folder.path / "settings.json");
  EXPECT_EQ(DeviceId::GetOrCreateUuid(settings), uuid);
  EXPECT_EQ(DeviceId::GetGuid(settings), guid);

  settings.SetString("uuid", "Any-Form");
  EXPECT_EQ(DeviceId::GetOrCreateUuid(settings), "Any-Form");
  EXPECT_EQ(DeviceId::GetOrCreateDebugUUID(settings, "2"), "c79b752e37597510b7f0702ca9d79c40");
}

}  // namespace
}  // namespace Plotvane
