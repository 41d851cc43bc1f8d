/*
 * Checks how the hosts of a server's two URLs choose its folder name: plain if both are the
 * default server's, otherwise with the distinct hosts appended.
 */
#include <gtest/gtest.h>

#include "program/ServerFolder.h"

namespace Plotvane {
namespace {

TEST(ServerFolder, IsNamedAfterServerHosts) {
  const ApiSettings defaultServer{.apiUrl = "https://game.example/api",
                                  .tokenUrl = "https://game.example/token"};
  // The port 8443 doesn't count, and swapping the two hosts gives the same name. Text before an @
  // isn't part of the host. The host with %2F adds nothing after the @, so no path gets into the
  // name.
  const struct {
    const char *apiUrl, *tokenUrl, *folderName;
  } cases[] = {
      {"https://game.example:8443/api", "https://game.example:8443/token", "plotvane"},
      {"https://other.example/api", "https://other.example/token", "plotvane@other.example"},
      {"https://game.example/api", "https://other.example/token", "plotvane@game.example@other.example"},
      {"https://other.example/api", "https://game.example/token", "plotvane@game.example@other.example"},
      {"https://game.example@other.example/", "https://game.example@other.example/",
       "plotvane@other.example"},
      {"https://a%2F..%2F..%2Fplotvane/", "https://a%2F..%2F..%2Fplotvane/", "plotvane@"},
  };
  for (const auto& [apiUrl, tokenUrl, folderName] : cases) {
    const ApiSettings server{.apiUrl = apiUrl, .tokenUrl = tokenUrl};
    EXPECT_EQ(GetServerFolderName(server, defaultServer), folderName) << apiUrl << " " << tokenUrl;
  }
}

}  // namespace
}  // namespace Plotvane
