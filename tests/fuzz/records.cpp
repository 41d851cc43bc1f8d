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

template <class Answer>
void Try(ByteView bytes) {
  std::string error;
  const auto read = Decode<Answer>(bytes, error);
  if (read && Decode<Answer>(Encode(*read), error) != read) std::abort();
}

constexpr void (*Answers[])(ByteView) = {
    Try<LoginResponse>,         Try<AppUrlResponse>,        Try<DramaDataResponse>,
    Try<DramaManifestResponse>, Try<DramaSearchResponse>,   Try<EndChapterResponse>,
    Try<I18nResponse>,          Try<LanguageListResponse>,  Try<LoadGameProgressResponse>,
    Try<LocalPurchaseResponse>, Try<JumpToChapterResponse>, Try<MinigameAdBonusResponse>,
    Try<MinigameStartResponse>, Try<ResourcesListResponse>, Try<Response012004>,
    Try<Response050008>,        Try<Response050011>,        Try<ShopProductsResponse>,
    Try<UserStatusResponse>,    Try<VideoBonusResponse>,    Try<ExchangeResponse>,
};

}  // namespace

/// Whatever was read of any answer can be written, and reads the same again. The first byte chooses the
/// answer.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  if (size > 0) Answers[data[0] % std::size(Answers)]({data + 1, size - 1});
  return 0;
}
