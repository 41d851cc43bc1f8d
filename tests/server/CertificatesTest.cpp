/*
 * Checks that a stored certificate authority is kept while the given time lies within its validity
 * and replaced when that time falls before or after it.
 */
#include <gtest/gtest.h>

#include "TemporaryFolder.h"
#include "platform/files/Files.h"
#include "server/Certificates.h"

namespace Plotvane::Demo {
namespace {

TEST(Certificates, AnAuthorityStaysForAsLongAsItIsValid) {
  const TemporaryFolder folder;
  const std::time_t now = std::time(nullptr);
  constexpr std::time_t day = 24 * 60 * 60;
  const auto authorityAt = [&](std::time_t time) {
    return Files::Read(Certificates::Prepare(folder.path, time).authority);
  };
  // The calls share one folder, so each of them starts from the authority that the previous call
  // left.
  const auto past = authorityAt(now - 17 * 365 * day), future = authorityAt(now + 3 * day);
  EXPECT_NE(past, future) << "it had ended";
  const auto present = authorityAt(now);
  EXPECT_NE(present, future) << "it had not begun";
  EXPECT_EQ(authorityAt(now + 100 * day), present);
}

}  // namespace
}  // namespace Plotvane::Demo
