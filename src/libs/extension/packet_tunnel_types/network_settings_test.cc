/*
 * Checks the JSON of the network settings in both directions, and which split routes are accepted
 * when a document has both kinds, one or none.
 */
#include "packet_tunnel_types/network_settings.h"

#include <gtest/gtest.h>

namespace packet_tunnel_types {
namespace {

// Inserts the routes as raw text, so a test can pass combinations that the writer does not
// produce.
std::string with_routes(const std::string& routes) {
  return R"({"local_ipv4":"172.16.0.2","local_ipv6":"fd01::2","dns_servers":["127.0.2.2"],)"
         R"("dns_search_domains":["corp"],"mtu":1280,"split_routes":)" +
         routes + "}";
}

TEST(ProviderNetworkSettings, IsWrittenWithMasksAndHostBits) {
  ExcludeRoutes excluded;
  for (auto text : {"10.1.2.3/8", "::/0", "0.0.0.0/0"})
    excluded.networks.push_back(*ip::Network::from_text(text));
  ProviderNetworkSettings settings{{172, 16, 0, 2},
                                   {0xfd01, 0, 0, 0, 0, 0, 0, 2},
                                   {{127, 0, 2, 2}},
                                   {"corp"},
                                   1280,
                                   SplitRoutes::from(excluded)};
  auto document = with_routes(
      R"({"exclude":{"v4":[{"addr":"10.1.2.3","netmask":"255.0.0.0"},)"
      R"({"addr":"0.0.0.0","netmask":"0.0.0.0"}],"v6":[{"addr":"::","prefix_len":0}]}})");
  EXPECT_EQ(record::to_json(settings), document);
  EXPECT_EQ(record::from_json<ProviderNetworkSettings>(document).value(), settings);
}

TEST(ProviderNetworkSettings, PrefersIncludedRoutesAndNeedsOneKind) {
  auto read = [](const std::string& routes) {
    return record::from_json<ProviderNetworkSettings>(with_routes(routes));
  };
  // exclude comes first in the text, so the result shows that position does not decide.
  EXPECT_EQ(read(R"({"exclude":{"v4":[],"v6":[]},"include":{"v4":[],"v6":[]}})")->split_routes.mode,
            SplitRoutes::include);
  // A null counts as not set.
  EXPECT_EQ(read(R"({"include":null,"exclude":{"v4":[],"v6":[]}})")->split_routes.mode,
            SplitRoutes::exclude);
  EXPECT_FALSE(read("{}"));
  // Fails because the routes lack their v6 list.
  EXPECT_FALSE(read(R"({"include":{"v4":[]}})"));
}

}  // namespace
}  // namespace packet_tunnel_types
