#include "RoundTrip.h"
#include "records/Progress.h"
#include "records/Shop.h"

// The expected bytes come from other encoders. They show what the server sends and accepts.
namespace Plotvane::Records {
namespace {

TEST(Records, EncodesAndDecodesUserStatusRecords) {
  CheckRoundTrip(
      "88 A5'point' 0C A6'ticket' 05 A4'ruby' CD012C A4'lang' 01 B6'free_ticket_time_stamp' CE00010000 "
      "B6'video_bonus_time_stamp' 00 A5'email' C0 AA'identifier' A3'abc'",
      UserStatus{.point = 12,
                 .ticket = 5,
                 .ruby = 300,
                 .lang = 1,
                 .free_ticket_time_stamp = 65536,
                 .identifier = "abc"});
  CheckRoundTrip("82 A2'id' A6'050001' A6'011002' C0", UserStatusCommand{});
  CheckRoundTrip("81 A6'050001' C0", UserStatusResponse{});
  CheckRoundTrip("82 A2'id' A6'011002' A4'json' AB'{\"list\":[]}'",
                 AnalyticsCommand{.json = "{\"list\":[]}"});
  CheckRoundTrip("82 A2'id' A6'011002' A4'json' C0", AnalyticsCommand{});
  CheckRoundTrip("C0", std::optional<AnalyticsCommand>{});
  CheckRoundTrip("81 A6'011002' 91 A2't1'", AnalyticsEvents{.analyticsAnswers = List<std::string>{{"t1"}}});
  CheckRoundTrip("92 82 A2'id' A6'050001' A6'011002' C0 C0", UserStatusRequest{});
}

TEST(Records, EncodesAndDecodesShopRecords) {
  CheckRoundTrip("04", AssetGroup{4});
  CheckRoundTrip("CD012C", AssetGroup{300});
  CheckRoundTrip("81 A2'id' A6'060001'", ShopProductListCommand{});
  CheckRoundTrip("81 A2'id' A6'060002'", ExchangeListCommand{});
  CheckRoundTrip("92 81 A2'id' A6'060001' 81 A2'id' A6'060002'", ShopProductsRequest{});
  CheckRoundTrip("99 07 02 A3'abc' A0 C0 C0 64 CCC8 C3", ShopProduct{.shop_product_id = 7,
                                                                     .asset_group_id = AssetGroup{2},
                                                                     .title = "abc",
                                                                     .desc = "",
                                                                     .amount = 100,
                                                                     .bonus = 200,
                                                                     .hot_deal = true});
  CheckRoundTrip(
      "87 A8'asset_id' 0C AE'asset_group_id' 03 A9'asset_num' 05 B1'ex_asset_group_id' 04 AC'ex_asset_num' "
      "64 A5'title' A1'T' A4'desc' C0",
      ExchangeItem{.asset_id = 12,
                   .asset_group_id = AssetGroup{3},
                   .asset_num = 5,
                   .ex_asset_group_id = AssetGroup{4},
                   .ex_asset_num = 100,
                   .title = "T"});
  CheckRoundTrip(
      "87 A8'asset_id' 00 AE'asset_group_id' 00 A9'asset_num' 00 B1'ex_asset_group_id' 00 AC'ex_asset_num' "
      "00 A5'title' C0 A4'desc' C0",
      ExchangeItem{});
  CheckRoundTrip("82 A6'060001' C0 A6'060002' C0", ShopProductsResponse{});
  CheckRoundTrip(
      "92 85 A2'id' A6'060004' A8'asset_id' A2't2' A9'asset_num' A2't3' B7'exchange_asset_group_id' A2't4' "
      "B2'exchange_asset_num' A2't5' 82 A2'id' A6'050001' A6'011002' C0",
      ExchangeRequest{.exchangeCommand = ExchangeCommand{.asset_id = "t2",
                                                         .asset_num = "t3",
                                                         .exchange_asset_group_id = "t4",
                                                         .exchange_asset_num = "t5"}});
  CheckRoundTrip("81 A6'050001' C0", ExchangeResponse{});
  CheckRoundTrip(
      "86 A2'id' A6'080002' AB'product_key' A2'p1' A8'drama_id' A1'3' AA'episode_id' A2'12' AA'chapter_id' "
      "A1'2' AB'product_num' A1'1'",
      LocalPurchaseCommand{
          .product_key = "p1", .drama_id = "3", .episode_id = "12", .chapter_id = "2", .product_num = "1"});
  CheckRoundTrip("C0", std::optional<LocalPurchaseCommand>{});
  CheckRoundTrip(
      "93 86 A2'id' A6'080002' AB'product_key' C0 A8'drama_id' C0 AA'episode_id' C0 AA'chapter_id' C0 "
      "AB'product_num' C0 83 A2'id' A6'080001' A8'drama_id' A2't8' AA'episode_id' A2't9' 82 A2'id' "
      "A6'050001' A6'011002' C0",
      LocalPurchaseRequest{.localProductsCommand =
                               LocalProductsCommand{.drama_id = "t8", .episode_id = "t9"}});
  CheckRoundTrip("99 01 A1'k' 00 0C 03 CCC8 CD012C 00 00", PurchasedLocalProduct{.product_id = 1,
                                                                                 .product_key = "k",
                                                                                 .drama_id = 12,
                                                                                 .episode_id = 3,
                                                                                 .chapter_id = 200,
                                                                                 .ruby_price = 300});
  CheckRoundTrip("82 A6'050001' C0 A6'080001' C0", LocalPurchaseResponse{});
  CheckRoundTrip("81 A2'id' A6'050011'", Command050011{});
  CheckRoundTrip("92 81 A2'id' A6'050011' 82 A2'id' A6'050001' A6'011002' C0", Request050011{});
  CheckRoundTrip("82 A6'050011' C3 A6'050001' C0", Response050011{.refill = true});
  CheckRoundTrip("81 A2'id' A6'050018'", VideoBonusCommand{});
  CheckRoundTrip("92 81 A2'id' A6'050018' 82 A2'id' A6'050001' A6'011002' C0", VideoBonusRequest{});
  CheckRoundTrip(
      "82 A6'050018' C3 A6'050001' 88 A5'point' 00 A6'ticket' 00 A4'ruby' 00 A4'lang' 00 "
      "B6'free_ticket_time_stamp' 00 B6'video_bonus_time_stamp' 00 A5'email' C0 AA'identifier' C0",
      VideoBonusResponse{.hasBonus = true, .userStatus = UserStatus{}});
  CheckRoundTrip(
      "92 83 A2'id' A6'012003' A8'asset_id' A1'5' A9'asset_num' A2'10' 82 A2'id' A6'050001' A6'011002' C0",
      AssetAmountRequest{.assetAmountCommand = AssetAmountCommand{.asset_id = "5", .asset_num = "10"}});
  CheckRoundTrip("81 A6'050001' C0", AssetAmountResponse{});
}

TEST(Records, EncodesAndDecodesProgressRecords) {
  CheckRoundTrip(
      "8C A8'drama_id' 05 AA'episode_id' 29 A8'story_id' 02 AB'language_id' 01 AA'chapter_id' 03 "
      "AA'command_id' 07 A9'save_slot' 01 A5'point' 02 AE'last_played_at' C0 A6'serial' 00 A7'version' C0 "
      "A4'data' C0",
      ProgressRecord{.drama_id = 5,
                     .episode_id = 41,
                     .story_id = 2,
                     .language_id = 1,
                     .chapter_id = 3,
                     .command_id = 7,
                     .save_slot = 1,
                     .point = 2});
  CheckRoundTrip("83 A8'drama_id' 0C A8'nickname' A3'Ann' A7'version' C0",
                 DramaNickname{.drama_id = 12, .nickname = "Ann"});
  CheckRoundTrip("84 A9'available' C3 A4'ruby' 05 A3'day' 02 A7'next_ts' CD03E8",
                 DailyBonus{.available = true, .ruby = 5, .day = 2, .next_ts = 1000});
  CheckRoundTrip("82 A2'id' A6'050005' A8'drama_id' A1'7'", ProgressListCommand{.drama_id = "7"});
  CheckRoundTrip("82 A2'id' A6'050014' A8'drama_id' C0", Command050014{});
  CheckRoundTrip(
      "85 A2'id' A6'050008' A8'drama_id' A2'12' AA'episode_id' A1'3' AA'chapter_id' A1'1' A9'save_slot' "
      "A1'1'",
      Command050008{.drama_id = "12", .episode_id = "3", .chapter_id = "1", .save_slot = "1"});
  CheckRoundTrip("85 A2'id' A6'050008' A8'drama_id' C0 AA'episode_id' C0 AA'chapter_id' C0 A9'save_slot' C0",
                 Command050008{});
  CheckRoundTrip(
      "95 85 A2'id' A6'050008' A8'drama_id' A1'7' AA'episode_id' A2'31' AA'chapter_id' A1'1' A9'save_slot' "
      "A1'1' 82 A2'id' A6'050001' A6'011002' C0 83 A2'id' A6'080001' A8'drama_id' A1'7' AA'episode_id' A1'0' "
      "82 A2'id' A6'050005' A8'drama_id' A1'7' 82 A2'id' A6'050014' A8'drama_id' A1'7'",
      LoadGameProgressRequest{
          .command050008 =
              Command050008{.drama_id = "7", .episode_id = "31", .chapter_id = "1", .save_slot = "1"},
          .localProductsCommand = LocalProductsCommand{.drama_id = "7", .episode_id = "0"},
          .progressListCommand = ProgressListCommand{.drama_id = "7"},
          .command050014 = Command050014{.drama_id = "7"}});
  CheckRoundTrip("95 C0 C0 C0 C0 C0", LoadGameProgressRequest{.command050008 = std::nullopt,
                                                              .userStatusCommand = std::nullopt,
                                                              .localProductsCommand = std::nullopt,
                                                              .progressListCommand = std::nullopt,
                                                              .command050014 = std::nullopt});
  CheckRoundTrip(
      "85 A6'050001' 88 A5'point' 00 A6'ticket' 00 A4'ruby' 00 A4'lang' 00 B6'free_ticket_time_stamp' 00 "
      "B6'video_bonus_time_stamp' 00 A5'email' C0 AA'identifier' C0 A6'050005' 91 8C A8'drama_id' 00 "
      "AA'episode_id' 00 A8'story_id' 00 AB'language_id' 00 AA'chapter_id' 00 AA'command_id' 00 "
      "A9'save_slot' 00 A5'point' 00 AE'last_played_at' C0 A6'serial' 00 A7'version' C0 A4'data' C0 "
      "A6'050014' 91 83 A8'drama_id' 00 A8'nickname' C0 A7'version' C0 A6'080001' 91 99 00 C0 00 00 00 00 00 "
      "00 00 A6'040002' 84 A9'available' C2 A4'ruby' 00 A3'day' 00 A7'next_ts' 00",
      LoadGameProgressResponse{
          .userStatus = UserStatus{},
          .progressRecords = List<ProgressRecord>{{ProgressRecord{}}},
          .dramaNicknames = List<DramaNickname>{{DramaNickname{}}},
          .purchasedLocalProducts = List<PurchasedLocalProduct>{{PurchasedLocalProduct{}}},
          .dailyBonus = DailyBonus{}});
  CheckRoundTrip(
      "94 85 A2'id' A6'050008' A8'drama_id' C0 AA'episode_id' C0 AA'chapter_id' C0 A9'save_slot' C0 82 "
      "A2'id' A6'050001' A6'011002' C0 82 A2'id' A6'050005' A8'drama_id' C0 82 A2'id' A6'050014' "
      "A8'drama_id' C0",
      Request050008{});
  CheckRoundTrip("82 A6'050001' C0 A6'050005' 90",
                 Response050008{.progressRecords = List<ProgressRecord>{std::in_place}});
  CheckRoundTrip(
      "89 A2'id' A6'050004' A8'drama_id' C0 AA'episode_id' C0 A8'story_id' C0 AA'chapter_id' C0 "
      "AA'command_id' C0 A5'point' C0 A9'save_slot' C0 A4'data' C0",
      SaveProgressCommand{});
  CheckRoundTrip("83 A2'id' A6'050015' A8'drama_id' A2'12' A8'nickname' A3'Mia'",
                 NicknameCommand{.drama_id = "12", .nickname = "Mia"});
  CheckRoundTrip(
      "86 A2'id' A6'011006' A8'drama_id' A1'7' AA'episode_id' A2'21' AA'chapter_id' A1'3' A9'systemvol' "
      "A1'1' A6'appvol' A1'1'",
      VolumeSettingsCommand{
          .drama_id = "7", .episode_id = "21", .chapter_id = "3", .systemvol = "1", .appvol = "1"});
  CheckRoundTrip("C0", std::optional<SaveGameProgressRequest>{});
  CheckRoundTrip("93 C0 C0 C0", SaveGameProgressRequest{.saveProgressCommand = std::nullopt,
                                                        .nicknameCommand = std::nullopt,
                                                        .volumeSettingsCommand = std::nullopt});
  CheckRoundTrip(
      "93 C0 83 A2'id' A6'050015' A8'drama_id' A1'7' A8'nickname' A3'Ann' C0",
      SaveGameProgressRequest{.saveProgressCommand = std::nullopt,
                              .nicknameCommand = NicknameCommand{.drama_id = "7", .nickname = "Ann"},
                              .volumeSettingsCommand = std::nullopt});
  CheckRoundTrip("80", SaveGameProgressResponse{});
  CheckRoundTrip("C0", std::optional<SaveGameProgressResponse>{});
  CheckRoundTrip("84 A2'id' A6'050017' A8'drama_id' C0 AA'episode_id' C0 AA'chapter_id' C0",
                 EndChapterCommand{});
  CheckRoundTrip("84 A2'id' A6'050017' A8'drama_id' A2'12' AA'episode_id' A1'3' AA'chapter_id' A1'4'",
                 EndChapterCommand{.drama_id = "12", .episode_id = "3", .chapter_id = "4"});
  CheckRoundTrip(
      "93 84 A2'id' A6'050017' A8'drama_id' C0 AA'episode_id' C0 AA'chapter_id' C0 89 A2'id' A6'050004' "
      "A8'drama_id' C0 AA'episode_id' C0 A8'story_id' C0 AA'chapter_id' C0 AA'command_id' C0 A5'point' C0 "
      "A9'save_slot' C0 A4'data' C0 82 A2'id' A6'050001' A6'011002' C0",
      EndChapterRequest{});
  CheckRoundTrip("82 A6'ticket' 03 A4'ruby' 0A", BonusAmount{.ticket = 3, .ruby = 10});
  CheckRoundTrip("82 A6'050001' C0 A6'050017' C0", EndChapterResponse{});
  CheckRoundTrip(
      "82 A6'050001' 88 A5'point' 00 A6'ticket' 00 A4'ruby' 00 A4'lang' 00 B6'free_ticket_time_stamp' 00 "
      "B6'video_bonus_time_stamp' 00 A5'email' C0 AA'identifier' C0 A6'050017' 81 A5'bonus' 82 A6'ticket' 00 "
      "A4'ruby' 00",
      EndChapterResponse{.userStatus = UserStatus{},
                         .chapterEndBonus = ChapterEndBonus{.bonus = BonusAmount{}}});
  CheckRoundTrip(
      "94 85 A2'id' A6'050009' A8'drama_id' A2't2' AA'episode_id' A2't3' AA'chapter_id' A2't4' A9'save_slot' "
      "A2't5' 82 A2'id' A6'050001' A6'011002' C0 82 A2'id' A6'050005' A8'drama_id' C0 82 A2'id' A6'050014' "
      "A8'drama_id' C0",
      Request050009{.command050009 = Command050009{
                        .drama_id = "t2", .episode_id = "t3", .chapter_id = "t4", .save_slot = "t5"}});
  CheckRoundTrip("82 A6'050001' C0 A6'050005' C0", Response050009{});
  CheckRoundTrip(
      "94 85 A2'id' A6'050019' A8'drama_id' A2't2' AA'episode_id' A2't3' AA'chapter_id' A2't4' A9'save_slot' "
      "A2't5' 82 A2'id' A6'050001' A6'011002' C0 83 A2'id' A6'050005' A8'drama_id' A2't9' AA'episode_id' "
      "A3't10' 82 A2'id' A6'050014' A8'drama_id' C0",
      JumpToChapterRequest{
          .jumpToChapterCommand =
              JumpToChapterCommand{
                  .drama_id = "t2", .episode_id = "t3", .chapter_id = "t4", .save_slot = "t5"},
          .episodeProgressListCommand = EpisodeProgressListCommand{.drama_id = "t9", .episode_id = "t10"}});
  CheckRoundTrip(
      "82 A6'050001' 88 A5'point' 00 A6'ticket' 00 A4'ruby' 00 A4'lang' 00 B6'free_ticket_time_stamp' 00 "
      "B6'video_bonus_time_stamp' 00 A5'email' C0 AA'identifier' C0 A6'050005' 91 8C A8'drama_id' 00 "
      "AA'episode_id' 00 A8'story_id' 00 AB'language_id' 00 AA'chapter_id' 00 AA'command_id' 00 "
      "A9'save_slot' 00 A5'point' 00 AE'last_played_at' C0 A6'serial' 00 A7'version' C0 A4'data' C0",
      JumpToChapterResponse{.userStatus = UserStatus{},
                            .progressRecords = List<ProgressRecord>{{ProgressRecord{}}}});
  CheckRoundTrip("84 A2'id' A6'050006' A8'drama_id' A2'12' AA'episode_id' A3'345' A9'save_slot' A1'1'",
                 ResetGameProgressCommand{.drama_id = "12", .episode_id = "345", .save_slot = "1"});
  CheckRoundTrip("91 84 A2'id' A6'050006' A8'drama_id' C0 AA'episode_id' C0 A9'save_slot' C0",
                 ResetGameProgressRequest{});
  CheckRoundTrip("80", ResetGameProgressResponse{});
}

}  // namespace
}  // namespace Plotvane::Records
