/*
 * Checks that IpUrl takes IPv4 and IPv6 hosts and gives a separate message for a domain, for no
 * host and for a text that is no URL.
 */
#include "url/ip_url.h"

#include <gtest/gtest.h>

using url::IpUrl;

TEST(IpUrl, HasAnAddressForItsHost) {
  EXPECT_EQ(IpUrl::from_text("https://192.0.2.1/a")->ip(), ip::Address(192, 0, 2, 1));
  // The path of a web URL is at least "/", hence the slash at the end.
  EXPECT_EQ(IpUrl::from_text("https://[2001:db8::1]:8443")->to_text(),
            "https://[2001:db8::1]:8443/");
  EXPECT_EQ(IpUrl::from_text("https://example.com/").error(),
            "URL host must be an IP address, but a domain was provided: example.com");
  EXPECT_EQ(IpUrl::from_text("mailto:me").error(), "URL host is missing");
  EXPECT_EQ(IpUrl::from_text("192.0.2.1").error(), "URL does not begin with a scheme");
}
