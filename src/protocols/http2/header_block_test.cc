/*
 * Feeds lists of fields through HeaderBlock::add() and decode_request() and compares the outcome
 * as text. The first four cases are accepted requests, among them both forms of CONNECT; the
 * others each break one rule and expect its message.
 */
#include "http2/header_block.h"

#include <gtest/gtest.h>

TEST(HeaderBlock, IsARequestOnlyWithTheRightPseudoHeaders) {
  const hpack::Field get{":method", "GET"}, connect{":method", "CONNECT"},
      https{":scheme", "https"}, host{":authority", "host:1"}, root{":path", "/?q"},
      protocol{":protocol", "connect-ip"};
  const std::string malformed = "malformed headers: ";
  // The expected text is the URI followed at once by the protocol, so "/?q" and "connect-ip" end
  // in "/?qconnect-ip". For a failure it is the whole error text.
  const std::pair<std::vector<hpack::Field>, std::string> cases[] = {
      {{get, https, host, root}, "https://host:1/?q"},
      {{get, https, root}, "/?q"},
      {{connect, host}, "host:1"},
      {{connect, https, host, root, protocol}, "https://host:1/?qconnect-ip"},
      {{https, host, root}, malformed + "missing method"},
      {{get, https, root, protocol}, malformed + ":protocol on non-CONNECT request"},
      {{get, https, root, {":status", "200"}}, malformed + ":status field on request"},
      {{get, root}, malformed + "missing scheme"},
      {{get, https, {":path", ""}}, malformed + "missing path"},
      {{connect, host, root}, malformed + ":path in CONNECT"},
      {{connect, https, host, protocol}, malformed + "missing path in extended CONNECT"},
      {{get, https, host, {":path", "@other"}}, malformed + "malformed path"},
      {{get, https, {":authority", "/a"}, root}, malformed + "malformed authority"},
      {{get, {":scheme", "http://other/"}, host, root}, malformed + "malformed scheme"},
  };
  for (const auto& [fields, outcome] : cases) {
    // Each case needs a new block, as marks and the record of seen pseudo-headers would carry
    // over.
    http2::HeaderBlock block;
    for (const hpack::Field& field : fields) block.add(field, 1000);
    auto request = http2::decode_request(std::move(block));
    EXPECT_EQ(request ? request->uri.to_text() + request->protocol : request.error().to_text(),
              outcome);
  }
}
