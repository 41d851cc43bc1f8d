#include <cstdlib>

#include "records/Codec.h"
#include "records/Languages.h"
#include "records/Login.h"
#include "records/Minigames.h"
#include "records/Progress.h"
#include "records/Reports.h"
#include "records/Shop.h"
#include "records/Stories.h"
#include "records/UserStatus.h"

using namespace Plotvane;
using namespace Plotvane::Records;

namespace {

template <class Response>
void CheckRoundTrip(ByteView bytes) {
  std::string error;
  const auto response = Decode<Response>(bytes, error);
  if (response && Decode<Response>(Encode(*response), error) != response) std::abort();
}

constexpr void (*Checks[])(ByteView) = {
    CheckRoundTrip<LoginResponse>,
    CheckRoundTrip<AppUrlResponse>,
    CheckRoundTrip<DramaDataResponse>,
    CheckRoundTrip<DramaManifestResponse>,
    CheckRoundTrip<DramaSearchResponse>,
    CheckRoundTrip<EndChapterResponse>,
    CheckRoundTrip<I18nResponse>,
    CheckRoundTrip<LanguageListResponse>,
    CheckRoundTrip<LoadGameProgressResponse>,
    CheckRoundTrip<LocalPurchaseResponse>,
    CheckRoundTrip<JumpToChapterResponse>,
    CheckRoundTrip<MinigameAdBonusResponse>,
    CheckRoundTrip<MinigameStartResponse>,
    CheckRoundTrip<ResourcesListResponse>,
    CheckRoundTrip<Response012004>,
    CheckRoundTrip<Response050008>,
    CheckRoundTrip<Response050011>,
    CheckRoundTrip<ShopProductsResponse>,
    CheckRoundTrip<UserStatusResponse>,
    CheckRoundTrip<VideoBonusResponse>,
    CheckRoundTrip<ExchangeResponse>,
};

}  // namespace

/// Checks that every server response that can be decoded stays the same when it is encoded and decoded again.
/// The first byte selects the type of response.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  if (size > 0) Checks[data[0] % std::size(Checks)]({data + 1, size - 1});
  return 0;
}
