#include <gmock/gmock.h>

#include "TemporaryFolder.h"
#include "WebProviderTest.h"
#include "resources/CachedWebResourceProvider.h"

namespace Plotvane {
namespace {

namespace fs = std::filesystem;

struct WebResourceProviderTest : WebProviderTest {
  RequestQueue requests{client, WebResourceProvider::MaxRequests};

  WebResourceProviderTest() {
    server.routes.Get("/assets/(.*)", [this](const httplib::Request& request, httplib::Response& response) {
      ++requestCount;
      if (request.matches[1] == "missing") response.status = 404;
      response.set_content(request.matches[1].str(), "text/plain");
    });
  }
};

TEST_F(WebResourceProviderTest, PathsAreRelativeToTheBase) {
  for (const char* base : {"/assets", "/assets/"}) {
    WebResourceProvider provider(requests, server.Url(base));
    EXPECT_EQ(provider.TryGetPath("a/b.png"), server.Url("/assets/a/b.png"));
    EXPECT_EQ(Load(provider, "a/b.png"), "a/b.png");
    EXPECT_EQ(Load(provider, server.Url("/assets/c")), "c");
    EXPECT_EQ(Load(provider, "missing"), "none");
    EXPECT_EQ(provider.TryGetPath(server.Url("/other")), std::nullopt);
    EXPECT_EQ(Load(provider, server.Url("/other")), "none");
    EXPECT_EQ(provider.List(""), std::nullopt);
  }
  WebResourceProvider anywhere(requests, "http://127.0.0.1:1/", true);
  EXPECT_EQ(Load(anywhere, server.Url("/assets/c")), "c");
  WebResourceProvider baseless(requests, "no address");
  EXPECT_EQ(baseless.TryGetPath("a"), "a");
  EXPECT_EQ(Load(baseless, server.Url("/assets/c")), "c");
}

TEST_F(WebResourceProviderTest, NineRequestsAtOnceThenTheTenth) {
  // All providers of the kind share the limit.
  ExpectParallelRequests(9, [&](const auto& onLoaded) {
    WebResourceProvider(requests, server.Url("/assets")).LoadData("x", onLoaded);
  });
}

TEST_F(WebResourceProviderTest, TheCacheAnswersForGood) {
  const TemporaryFolder folder;
  // Plain name, one whose Base64 text has a slash, one too long for a name.
  const std::string plain = server.Url("/assets/a?size=1"), slash = server.Url("/assets/\?\?\?\?\?\?"),
                    tooLong = server.Url("/assets/" + std::string(400, 'l'));
  {
    CachedWebResourceProvider provider(requests, folder.path / "adbanners");
    EXPECT_EQ(Load(provider, server.Url("/assets/missing")), "none");
    EXPECT_FALSE(fs::exists(folder.path / "adbanners"));
    for (const std::string& url : {plain, slash, tooLong}) Load(provider, url);
    EXPECT_TRUE(fs::exists(folder.path / "adbanners" / ToBase64(AsBytes(plain))));
  }
  EXPECT_NE(ToBase64(AsBytes(slash)).find('/'), std::string::npos);
  server.Stop();
  CachedWebResourceProvider provider(requests, folder.path / "adbanners");
  EXPECT_EQ(Load(provider, plain), "a");
  EXPECT_EQ(Load(provider, slash), "");
  EXPECT_EQ(Load(provider, tooLong), std::string(400, 'l'));
  EXPECT_EQ(Load(provider, server.Url("/assets/A?size=1")), "none") << "letter case counts";
  EXPECT_EQ(requestCount, 4);
}

}  // namespace
}  // namespace Plotvane
