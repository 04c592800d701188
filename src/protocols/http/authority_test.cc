/*
 * Runs a table of authorities through the URI check for each outcome: valid, missing and invalid.
 * A last case shows that the header check refuses a user, which the URI check would take.
 */
#include "http/authority.h"

#include <gtest/gtest.h>

namespace http {
namespace {

TEST(Authority, FollowsTheGrammar) {
  const std::unexpected missing(AuthorityError::AuthorityMissing);
  const std::unexpected invalid(AuthorityError::InvalidAuthority);
  // "@a" is valid because is_name accepts an empty user, while "me@" below leaves no host.
  for (auto text : {"a", "a%2Fb:", "192.0.2.1:443", "[::1]:443", "[::ffff:192.0.2.1]", "[v1f.a:b]",
                    "me:p%40ss@a:1", "@a"})
    EXPECT_TRUE(validate_uri_authority_rfc3986(text)) << text;
  for (auto text : {"", ":443", "me@"})
    EXPECT_EQ(validate_uri_authority_rfc3986(text), missing) << text;
  for (auto text : {"a b@c", "a@b@c", "a/b", "a%2", "a%zz", "a:x", "a:1:2", "[::1", "[::1]1", "[]",
                    "[fe80::1%25en0]", "[192.0.2.1]", "[v1.]", "[v.a]", "[vx.a]"})
    EXPECT_EQ(validate_uri_authority_rfc3986(text), invalid) << text;
  EXPECT_EQ(validate_authority_header_rfc3986("me@a"), invalid);
}

}  // namespace
}  // namespace http
