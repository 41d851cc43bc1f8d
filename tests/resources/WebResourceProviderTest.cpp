#include <gmock/gmock.h>

#include "TemporaryFolder.h"
#include "WebProviderTest.h"
#include "resources/CachedWebResourceProvider.h"

namespace Plotvane {
namespace {

namespace fs = std::filesystem;

/// The server has files of any name in /assets, except for "missing". Each contains its own name.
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

TEST_F(WebResourceProviderTest, LoadsPathsRelativeToBaseUrl) {
  for (const char* base : {"/assets", "/assets/"}) {
    WebResourceProvider provider(requests, server.Url(base));
    EXPECT_EQ(provider.TryGetPath("a/b.png"), server.Url("/assets/a/b.png"));
    EXPECT_EQ(Load(provider, "a/b.png"), "a/b.png");
    EXPECT_EQ(Load(provider, server.Url("/assets/c")), "c");
    EXPECT_EQ(Load(provider, "missing"), "none");
    EXPECT_EQ(provider.TryGetPath(server.Url("/other")), std::nullopt);
    EXPECT_EQ(Load(provider, server.Url("/other")), "none") << "this URL doesn't begin with the base URL";
    EXPECT_EQ(provider.List(""), std::nullopt);
  }
}

TEST_F(WebResourceProviderTest, CanLoadUrlsOutsideBaseUrl) {
  WebResourceProvider unrestricted(requests, "http://127.0.0.1:1/", true);
  EXPECT_EQ(Load(unrestricted, server.Url("/assets/c")), "c");
  WebResourceProvider withInvalidBase(requests, "not a URL");
  EXPECT_EQ(withInvalidBase.TryGetPath("a"), "a");
  EXPECT_EQ(Load(withInvalidBase, server.Url("/assets/c")), "c");
}

TEST_F(WebResourceProviderTest, AllProvidersShareLimitOfNineConcurrentRequests) {
  ExpectParallelRequests(9, [&](const auto& onLoaded) {
    WebResourceProvider(requests, server.Url("/assets")).LoadData("x", onLoaded);
  });
}

TEST_F(WebResourceProviderTest, LoadsCachedFilesWithoutServer) {
  const TemporaryFolder folder;
  const fs::path cacheFolder = folder.path / "adbanners";
  // The Base64 text of a URL is the name of its cache file, unless it has a slash or is too long.
  const std::string simpleUrl = server.Url("/assets/a?size=1");
  const std::string urlWithSlash = server.Url("/assets/\?\?\?\?\?\?");
  const std::string longUrl = server.Url("/assets/" + std::string(400, 'l'));
  EXPECT_NE(ToBase64(AsBytes(urlWithSlash)).find('/'), std::string::npos);
  {
    CachedWebResourceProvider provider(requests, cacheFolder);
    EXPECT_EQ(Load(provider, server.Url("/assets/missing")), "none");
    EXPECT_FALSE(fs::exists(cacheFolder)) << "failed downloads must not be cached";
    for (const std::string& url : {simpleUrl, urlWithSlash, longUrl}) Load(provider, url);
    EXPECT_TRUE(fs::exists(cacheFolder / ToBase64(AsBytes(simpleUrl))));
  }
  server.Stop();
  CachedWebResourceProvider provider(requests, cacheFolder);
  EXPECT_EQ(Load(provider, simpleUrl), "a");
  EXPECT_EQ(Load(provider, urlWithSlash), "");
  EXPECT_EQ(Load(provider, longUrl), std::string(400, 'l'));
  EXPECT_EQ(Load(provider, server.Url("/assets/A?size=1")), "none") << "URLs are case-sensitive";
  EXPECT_EQ(requestCount, 4);
}

TEST_F(WebResourceProviderTest, ReloadReplacesCachedFile) {
  std::string content = "login page of a public network";
  server.routes.Get("/banner", [&](const httplib::Request&, httplib::Response& response) {
    response.set_content(content, "text/plain");
  });
  const TemporaryFolder folder;
  CachedWebResourceProvider provider(requests, folder.path);
  const std::string url = server.Url("/banner");
  EXPECT_EQ(Load(provider, url), content);
  content = "image";
  EXPECT_EQ(Reload(provider, url), "image");
  server.Stop();
  EXPECT_EQ(Load(provider, url), "image");
}

}  // namespace
}  // namespace Plotvane
