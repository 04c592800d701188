#include "record/value_types.h"

#include <gtest/gtest.h>

#include "events/capture.h"
#include "events/log.h"
#include "ip/network.h"
#include "ip/socket_address.h"
#include "record/describe.h"
#include "secret/secret.h"
#include "timing/date_time.h"
#include "uuid/identifier.h"

namespace record {
namespace {

struct Device {
  uuid::Uuid id;
  ip::Address address;
  std::vector<ip::Network> routes;
  std::optional<ip::SocketAddress> endpoint;
  timing::DateTime enrolled;
  secret::Text token;
  RECORD(Device);
};
DESCRIBE_RECORD(Device) {
  record.field("id", id);
  record.field("address", address);
  record.field("routes", routes);
  record.field("endpoint", endpoint);
  record.field("enrolled", enrolled);
  record.field("token", token);
}

struct Names {
  std::string tunnel;
  RECORD(Names);
};
DESCRIBE_RECORD(Names) { record.field("tunnel", tunnel); }

// The value types of the other modules need no description.
TEST(ValueTypes, AreWrittenAsTheirTexts) {
  std::string_view text = R"({"id":"8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77","address":"10.0.0.2",)"
                          R"("routes":["10.0.0.0/8","fc00::/7"],"endpoint":"[2001:db8::1]:443",)"
                          R"("enrolled":"2024-05-01T13:45:09Z","token":"t0ken"})";
  auto device = from_json<Device>(text);
  ASSERT_TRUE(device) << device.error().to_text();
  EXPECT_EQ(device->routes[1].prefix(), 7u);
  EXPECT_EQ(device->token.reveal(), "t0ken");
  EXPECT_EQ(to_json(*device), text);
  EXPECT_EQ(to_debug(*device),
            "Device { id: 8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77, address: 10.0.0.2, "
            "routes: [10.0.0.0/8, fc00::/7], endpoint: Some([2001:db8::1]:443), "
            "enrolled: 2024-05-01T13:45:09Z, token: REDACTED }");

  events::Capture log;
  LOG_INFO("Enrolled").with("token", device->token).with("names", Names{.tunnel = "a"});
  EXPECT_EQ(
      log.lines().at(0),
      R"(INFO record::value_types_test: Enrolled token=REDACTED names=Names { tunnel: "a" })");

  EXPECT_EQ(from_json<ip::Address>("\"10.0.0\"").error().to_text(),
            "invalid IP address syntax at line 1 column 8");
  EXPECT_EQ(from_json<secret::Text>("4711").error().to_text(),
            "invalid type: integer, expected a string at line 1 column 4");
}

}  // namespace
}  // namespace record
