#include "RoundTrip.h"
#include "records/Languages.h"
#include "records/Minigames.h"
#include "records/Reports.h"
#include "records/Stories.h"

// The expected bytes come from other encoders. They show what the server sends and accepts.
namespace Plotvane::Records {
namespace {

TEST(Records, EncodesAndDecodesLanguageRecords) {
  CheckRoundTrip("82 A2'id' A6'070001' AB'app_type_id' A1'1'", LanguageListCommand{.app_type_id = "1"});
  CheckRoundTrip("91 82 A2'id' A6'070001' AB'app_type_id' A1'1'",
                 LanguageListRequest{.languageListCommand = LanguageListCommand{.app_type_id = "1"}});
  CheckRoundTrip("84 A2'id' 02 A5'title' A9'日本語' A7'version' A1'5' A3'iso' C0",
                 LanguageEntry{.id = 2, .title = "日本語", .version = "5"});
  CheckRoundTrip("84 A2'id' 00 A5'title' C0 A7'version' C0 A3'iso' C0", LanguageEntry{});
  CheckRoundTrip("81 A6'070001' C0", LanguageListResponse{});
  CheckRoundTrip("91 82 A2'id' A6'070002' AB'language_id' A1'3'",
                 I18nRequest{.i18nCommand = I18nCommand{.language_id = "3"}});
  CheckRoundTrip("83 AB'language_id' 03 A7'version' A2'12' A4'i18n' 91 92 A9'BUTTON_OK' A2'OK'",
                 I18nTable{.language_id = 3,
                           .version = "12",
                           .i18n = List<I18nEntry>{{I18nEntry{.key = "BUTTON_OK", .text = "OK"}}}});
  CheckRoundTrip("81 A6'070002' 83 AB'language_id' 00 A7'version' C0 A4'i18n' C0",
                 I18nResponse{.i18nTable = I18nTable{}});
  CheckRoundTrip("92 82 A2'id' A6'050007' AB'language_id' A1'3' 82 A2'id' A6'050001' A6'011002' C0",
                 SetLanguageRequest{.setLanguageCommand = SetLanguageCommand{.language_id = "3"}});
  CheckRoundTrip(
      "81 A6'050001' 88 A5'point' 00 A6'ticket' 00 A4'ruby' 00 A4'lang' 00 B6'free_ticket_time_stamp' 00 "
      "B6'video_bonus_time_stamp' 00 A5'email' C0 AA'identifier' C0",
      SetLanguageResponse{.userStatus = UserStatus{}});
}

TEST(Records, EncodesAndDecodesMinigameRecords) {
  CheckRoundTrip("81 A2'id' A6'013003'", MinigameStatusCommand{});
  CheckRoundTrip("81 A2'id' A6'013001'", MinigameStartCommand{});
  CheckRoundTrip("92 81 A2'id' A6'013001' 82 A2'id' A6'050001' A6'011002' C0", MinigameStartRequest{});
  CheckRoundTrip(
      "86 A5'point' 0A A5'prize' 03 A2'ad' 01 A9'adnetwork' C0 AC'is_available' C2 AC'available_at' 00",
      MinigameResult{.point = 10, .prize = 3, .ad = 1});
  CheckRoundTrip("82 A6'013001' C0 A6'050001' C0", MinigameStartResponse{});
  CheckRoundTrip("81 A2'id' A6'013002'", MinigameAdBonusCommand{});
  CheckRoundTrip("92 C0 C0", MinigameAdBonusRequest{.minigameAdBonusCommand = std::nullopt,
                                                    .userStatusCommand = std::nullopt});
  CheckRoundTrip(
      "82 A6'013002' 81 A5'point' 02 A6'050001' 88 A5'point' 00 A6'ticket' 00 A4'ruby' 00 A4'lang' 00 "
      "B6'free_ticket_time_stamp' 00 B6'video_bonus_time_stamp' 00 A5'email' C0 AA'identifier' C0",
      MinigameAdBonusResponse{.minigamePoints = MinigamePoints{.point = 2}, .userStatus = UserStatus{}});
}

TEST(Records, EncodesAndDecodesStoryRecords) {
  CheckRoundTrip("86 A8'drama_id' 00 A3'url' C0 A4'hash' C0 A3'key' C0 A7'version' C0 A6'serial' 00",
                 DramaPackageInfo{});
  CheckRoundTrip("02", DramaInfoKind{2});
  CheckRoundTrip(
      "88 AA'episode_id' CD012C A3'key' C0 A5'title' C0 A4'desc' C0 A8'story_id' 00 AC'episode_type' 00 "
      "AB'chapter_num' 00 A8'drama_id' 00",
      EpisodeInfo{.episode_id = 300});
  CheckRoundTrip(
      "8B A8'drama_id' 00 A7'version' C0 A6'serial' 00 A5'title' C0 AC'package_name' C0 A7'comment' C0 "
      "A4'desc' C0 AD'drama_type_id' 00 A3'sex' 00 AC'episode_list' C0 AD'manifest_list' C0",
      DramaInfo{});
  CheckRoundTrip("91 82 A2'id' A6'020001' A8'drama_id' A2'12'",
                 DramaDataRequest{.dramaDataCommand = DramaDataCommand{.drama_id = "12"}});
  CheckRoundTrip("81 A6'020001' C0", DramaDataResponse{});
  CheckRoundTrip("83 A2'id' A6'020007' A8'drama_id' A2'12' A6'serial' A1'3'",
                 DramaManifestCommand{.drama_id = "12", .serial = "3"});
  CheckRoundTrip(
      "91 83 A2'id' A6'020007' A8'drama_id' A2'12' A6'serial' A1'3'",
      DramaManifestRequest{.dramaManifestCommand = DramaManifestCommand{.drama_id = "12", .serial = "3"}});
  CheckRoundTrip("91 C0", DramaManifestRequest{.dramaManifestCommand = std::nullopt});
  CheckRoundTrip("81 A6'020007' 90",
                 DramaManifestResponse{.dramaPackageInfos = List<DramaPackageInfo>{std::in_place}});
  CheckRoundTrip(
      "84 A2'id' A6'020002' A8'drama_id' 0C AC'package_name' A3'abc' A9'hash_list' 91 A3'xyz'",
      ResourcesListCommand{.drama_id = 12, .package_name = "abc", .hash_list = List<std::string>{{"xyz"}}});
  CheckRoundTrip("84 A2'id' A6'020002' A8'drama_id' FF AC'package_name' C0 A9'hash_list' C0",
                 ResourcesListCommand{.drama_id = -1});
  CheckRoundTrip("91 84 A2'id' A6'020002' A8'drama_id' 0C AC'package_name' A3'abc' A9'hash_list' 91 A3'xyz'",
                 ResourcesListRequest{
                     .resourcesListCommand = ResourcesListCommand{
                         .drama_id = 12, .package_name = "abc", .hash_list = List<std::string>{{"xyz"}}}});
  CheckRoundTrip("C0", std::optional<ResourcesListRequest>{});
  CheckRoundTrip("91 C0", ResourcesListRequest{.resourcesListCommand = std::nullopt});
  CheckRoundTrip(
      "81 A6'020002' 91 95 A2't2' A2't3' A2't4' A2't5' 06",
      ResourcesListResponse{.resourceFileEntries = List<ResourceFileEntry>{{ResourceFileEntry{
                                .url = "t2", .extra = "t3", .hash = "t4", .key = "t5", .sizeKb = 6}}}});
  CheckRoundTrip("82 A2'id' A6'020005' A7'keyword' C0", DramaSearchCommand{});
  CheckRoundTrip("91 82 A2'id' A6'020005' A7'keyword' A3'abc'",
                 DramaSearchRequest{.dramaSearchCommand = DramaSearchCommand{.keyword = "abc"}});
  CheckRoundTrip("85 A8'drama_id' 0C A5'title' A3'abc' A7'comment' C0 A7'new_flg' 01 AC'package_name' C0",
                 DramaListEntry{.drama_id = 12, .title = "abc", .new_flg = 1});
  CheckRoundTrip("90", DramaSearchResponse{});
  CheckRoundTrip("90", DramaEpisodeRef{});
  CheckRoundTrip("82 A2'id' A6'010003' AC'package_name' A3'abc'", AppUrlCommand{.package_name = "abc"});
  CheckRoundTrip("C0", std::optional<AppUrlCommand>{});
  CheckRoundTrip("91 C0", AppUrlRequest{.appUrlCommand = std::nullopt});
  CheckRoundTrip("C0", std::optional<AppUrlRequest>{});
  CheckRoundTrip("C0", std::optional<AppUrl>{});
  CheckRoundTrip("81 A3'url' A3'abc'", AppUrl{.url = "abc"});
  CheckRoundTrip("81 A3'url' C0", AppUrl{});
  CheckRoundTrip("81 A6'010003' C0", AppUrlResponse{});
}

TEST(Records, EncodesAndDecodesReportRecords) {
  CheckRoundTrip("83 A2'id' A6'011004' A7'request' C0 A8'response' C0", ErrorReportCommand{});
  CheckRoundTrip("91 C0", ErrorReportRequest{.errorReportCommand = std::nullopt});
  CheckRoundTrip(
      "91 83 A2'id' A6'011004' A7'request' A2'{}' A8'response' A1'x'",
      ErrorReportRequest{.errorReportCommand = ErrorReportCommand{.request = "{}", .response = "x"}});
  CheckRoundTrip("80", ErrorReportResponse{});
  CheckRoundTrip(
      "91 84 A2'id' A6'011005' A9'condition' A0 A4'type' A0 A5'trace' A0",
      LogReportRequest{.logReportCommand = LogReportCommand{.condition = "", .type = "", .trace = ""}});
  CheckRoundTrip("C0", std::optional<LogReportRequest>{});
  CheckRoundTrip("91 C0", LogReportRequest{.logReportCommand = std::nullopt});
  CheckRoundTrip("80", LogReportResponse{});
  CheckRoundTrip("91 81 A2'id' A6'011003'", GenericCommandRequest{});
  CheckRoundTrip("80", GenericCommandResponse{});
  CheckRoundTrip("81 A2'id' A6'012001'", Command012001{});
  CheckRoundTrip("91 81 A2'id' A6'012001'", Request012001{});
  CheckRoundTrip("91 C0", Request012001{.command012001 = std::nullopt});
  CheckRoundTrip("80", Response012001{});
  CheckRoundTrip("81 A2'id' A6'012002'", Command012002{});
  CheckRoundTrip("92 81 A2'id' A6'012002' 82 A2'id' A6'050001' A6'011002' C0", Request012002{});
  CheckRoundTrip(
      "81 A6'050001' 88 A5'point' 00 A6'ticket' 00 A4'ruby' 00 A4'lang' 00 B6'free_ticket_time_stamp' 00 "
      "B6'video_bonus_time_stamp' 00 A5'email' C0 AA'identifier' C0",
      Response012002{.userStatus = UserStatus{}});
  CheckRoundTrip("81 A2'id' A6'012004'", Command012004{});
  CheckRoundTrip("91 81 A2'id' A6'012004'", Request012004{});
  CheckRoundTrip("91 C0", Request012004{.command012004 = std::nullopt});
  CheckRoundTrip("81 A6'012004' C0", Response012004{});
  CheckRoundTrip("81 A6'012004' 92 A1'a' C0",
                 Response012004{.texts = List<std::string>{{"a", std::nullopt}}});
}

}  // namespace
}  // namespace Plotvane::Records
