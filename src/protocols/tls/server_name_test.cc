/*
 * Checks which texts pass as host names, which as addresses and which as neither.
 */
#include "tls/server_name.h"

#include <gtest/gtest.h>

using tls::ServerName;

TEST(ServerName, IsAHostNameOrAnAddress) {
  for (std::string_view text :
       {"example.com", "example.com.", "a_b.x-1.example", "localhost", "1a"})
    EXPECT_EQ(ServerName::from_text(text)->address(), std::nullopt) << text;
  EXPECT_EQ(ServerName::from_text("192.0.2.1")->address(), ip::Address(192, 0, 2, 1));
  EXPECT_EQ(ServerName::from_text("::1")->address(), ip::Address(0, 0, 0, 0, 0, 0, 0, 1));
  for (std::string_view text : {"", ".", "a..b", "-a", "a-", "a b", "[", "[::1]", "a/b",
                                "192.0.2.256", "example.com:443", "b\u00fccher.example"})
    EXPECT_FALSE(ServerName::from_text(text)) << text;
  EXPECT_FALSE(ServerName::from_text(std::string(64, 'a')));
}
