#include "RoundTrip.h"
#include "records/Login.h"

// The expected bytes come from other encoders. They show what the server sends and accepts.
namespace Plotvane::Records {
namespace {

TEST(Records, EncodesAndDecodesLoginRecords) {
  CheckRoundTrip("81 A2'id' A6'010004'", AdBannersCommand{});
  CheckRoundTrip("82 A2'id' A6'010005' AC'package_name' C0", NewsCommand{});
  CheckRoundTrip("81 A2'id' A6'010007'", DeepLinkBonusCommand{});
  CheckRoundTrip("81 A2'id' A6'020004'", DramaCatalogCommand{});
  CheckRoundTrip(
      "9C 82 A2'id' A6'010001' AA'account_id' A2't2' 82 A2'id' A6'020001' AC'package_name' A2't4' 81 A2'id' "
      "A6'010004' 82 A2'id' A6'010006' A7'version' A2't7' 82 A2'id' A6'050001' A6'011002' C0 81 A2'id' "
      "A6'013003' 82 A2'id' A6'070001' AB'app_type_id' C0 81 A2'id' A6'060001' 81 A2'id' A6'060002' 82 "
      "A2'id' A6'010005' AC'package_name' C0 81 A2'id' A6'010007' C0",
      LoginRequest{.loginCommand = LoginCommand{.account_id = "t2"},
                   .dramaByPackageCommand = DramaByPackageCommand{.package_name = "t4"},
                   .constantsCommand = ConstantsCommand{.version = "t7"}});
  CheckRoundTrip("82 A6'ticket' 03 A4'ruby' CC96", Wallet{.ticket = 3, .ruby = 150});
  CheckRoundTrip("81 A5'bonus' 82 A6'ticket' 00 A4'ruby' 05", LoginBonus{.bonus = Wallet{.ruby = 5}});
  CheckRoundTrip("81 A5'bonus' C0", LoginBonus{});
  CheckRoundTrip("85 A3'url' C0 A5'image' C0 AC'package_name' C0 A6'weight' 00 A2'at' 90", AdBanner{});
  CheckRoundTrip("83 A4'name' C0 A4'type' 00 AB'banner_list' C0", DramaGroup{});
  CheckRoundTrip("82 AB'drama_group' C0 A8'dmd_list' C0", DramaCatalog{});
  CheckRoundTrip("85 A5'title' C0 A7'message' C0 AB'action_text' C0 A8'deeplink' C0 A8'referrer' C0",
                 NewsMessage{});
  CheckRoundTrip("82 A5'bonus' 05 A8'deeplink' A1'x'", DeepLinkBonus{.bonus = 5, .deeplink = "x"});
  CheckRoundTrip(
      "8D A6'010001' 81 A5'bonus' C0 A6'010004' 81 A6'dramas' 91 85 A3'url' C0 A5'image' C0 AC'package_name' "
      "C0 A6'weight' 00 A2'at' 90 A6'020004' 82 AB'drama_group' C0 A8'dmd_list' C0 A6'020001' 8B "
      "A8'drama_id' 00 A7'version' C0 A6'serial' 00 A5'title' C0 AC'package_name' C0 A7'comment' C0 A4'desc' "
      "C0 AD'drama_type_id' 00 A3'sex' 00 AC'episode_list' C0 AD'manifest_list' C0 A6'010005' 85 A5'title' "
      "C0 A7'message' C0 AB'action_text' C0 A8'deeplink' C0 A8'referrer' C0 A6'010006' 81 A3'k31' A3't31' "
      "A6'013003' 84 A4'game' A3't33' A5'badge' C3 AC'is_available' C3 AC'available_at' 24 A6'010007' 82 "
      "A5'bonus' 00 A8'deeplink' C0 A6'070001' 91 84 A2'id' 00 A5'title' C0 A7'version' C0 A3'iso' C0 "
      "A6'060001' 91 99 00 00 C0 C0 C0 C0 00 00 C2 A6'060002' 91 87 A8'asset_id' 00 AE'asset_group_id' 00 "
      "A9'asset_num' 00 B1'ex_asset_group_id' 00 AC'ex_asset_num' 00 A5'title' C0 A4'desc' C0 A6'050001' 88 "
      "A5'point' 00 A6'ticket' 00 A4'ruby' 00 A4'lang' 00 B6'free_ticket_time_stamp' 00 "
      "B6'video_bonus_time_stamp' 00 A5'email' C0 AA'identifier' C0 A6'011002' 91 A3't72'",
      LoginResponse{
          .loginBonus = LoginBonus{},
          .adBannerList = AdBannerList{.dramas = List<AdBanner>{{AdBanner{}}}},
          .dramaCatalog = DramaCatalog{},
          .dramaInfo = DramaInfo{},
          .newsMessage = NewsMessage{},
          .constants = Pairs<OptionalText>{{"k31", "t31"}},
          .minigameStatus =
              MinigameStatus{.game = "t33", .badge = true, .is_available = true, .available_at = 36},
          .deepLinkBonus = DeepLinkBonus{.deeplink = std::nullopt},
          .languageEntries = List<LanguageEntry>{{LanguageEntry{}}},
          .shopProducts = List<ShopProduct>{{ShopProduct{}}},
          .exchangeItems = List<ExchangeItem>{{ExchangeItem{}}},
          .userStatus = UserStatus{},
          .analyticsAnswers = List<std::string>{{"t72"}}});
}

}  // namespace
}  // namespace Plotvane::Records
