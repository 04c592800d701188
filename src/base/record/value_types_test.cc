/*
 * Checks that value types with a written form of their own can be fields of a record, and how
 * their errors read. Device goes from JSON to a struct and back, then into debug text and a
 * captured log line. Route is converted through WrittenRoute by to_written and from_written, first
 * alone and then flattened into Interface. The last test puts a bare text where Token and
 * Credential are wanted, and expects errors that do not repeat it.
 */
#include "record/value_types.h"

#include <gtest/gtest.h>

#include "events/capture.h"
#include "events/log.h"
#include "ip/network.h"
#include "ip/socket_address.h"
#include "record/describe.h"
#include "record/outcome.h"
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
  // Holds character by character because Device describes its fields in the order in which the
  // text has them.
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

  // Both columns point at the last character of the value: the text has 8 with its quotes, and
  // 4711 has 4.
  EXPECT_EQ(from_json<ip::Address>("\"10.0.0\"").error().to_text(),
            "invalid IP address syntax at line 1 column 8");
  EXPECT_EQ(from_json<secret::Text>("4711").error().to_text(),
            "invalid type: integer, expected a string at line 1 column 4");
}

// The header of Route would not show its written form.
struct Route {
  ip::Address gateway;
  bool is_default = false;

  bool operator==(const Route&) const = default;
  static const Type& record_type();
};

struct WrittenRoute {
  std::optional<ip::Address> default_gateway;
  std::optional<ip::Address> gateway;
  RECORD(WrittenRoute);
};
DESCRIBE_RECORD(WrittenRoute) {
  // to_written sets just one of the two members, and the tests expect the other to be missing from
  // the JSON.
  record.omit_unset();
  record.field("default_gateway", default_gateway);
  record.field("gateway", gateway);
}

WrittenRoute to_written(const Route& route) {
  if (route.is_default) return {.default_gateway = route.gateway};
  return {.gateway = route.gateway};
}
// If both keys are present, default_gateway wins and gateway is ignored. With neither, the error
// text goes through accept to the reader, which adds the position.
std::expected<Route, std::string> from_written(const WrittenRoute& written) {
  if (written.default_gateway)
    return Route{.gateway = *written.default_gateway, .is_default = true};
  if (written.gateway) return Route{.gateway = *written.gateway};
  return std::unexpected("no gateway");
}
const Type& Route::record_type() { return written_as<Route, to_written, from_written>(); }

struct Interface {
  std::string name;
  std::optional<Route> route;
  RECORD(Interface);
};
DESCRIBE_RECORD(Interface) {
  record.field("name", name);
  record.field("route", route).flattened();
}

TEST(ValueTypes, MayBeWrittenAsARecordOfTheirSourceFile) {
  EXPECT_EQ(rewritten<Route>(R"({"gateway":"10.0.0.1"})"), R"({"gateway":"10.0.0.1"})");
  // Both members are optional, so {} is read as a WrittenRoute without complaint; it is
  // from_written that refuses it, at the closing brace in column 2.
  EXPECT_EQ(rewritten<Route>("{}"), "no gateway at line 1 column 2");
  // The name comes first in the output because writing follows the description, not the input. The
  // key default_gateway survives as is_default.
  EXPECT_EQ(rewritten<Interface>(R"({"default_gateway":"10.0.0.1","name":"en0"})"),
            R"({"name":"en0","default_gateway":"10.0.0.1"})");
  // The same lack of a gateway that fails for a Route alone leaves the optional route unset here.
  EXPECT_EQ(rewritten<Interface>(R"({"name":"en0"})"), R"({"name":"en0"})");
}

struct Token {
  std::string account;
  secret::Text key;
  RECORD(Token);
};
DESCRIBE_RECORD(Token) {
  record.secret();
  record.field("account", account);
  record.field("key", key);
}
struct Credential : std::variant<secret::Text, Token> {
  using variant::variant;
  UNION(Credential);
};
DESCRIBE_UNION(Credential) {
  choice.secret();
  choice.variant<secret::Text>("text");
  choice.variant<Token>("token");
}

TEST(Secrets, StayOutOfErrorsWhereTheyWerePutByMistake) {
  EXPECT_EQ(rewritten<Token>(R"("t0ken")"),
            "invalid type: string, expected struct Token at line 1 column 7");
  // A bare text is taken for the name of a variant, so a secret put here by mistake would be an
  // unknown name; the message lists the known names and leaves out the one it got.
  EXPECT_EQ(rewritten<Credential>(R"("t0ken")"),
            "unknown variant, expected `text` or `token` at line 1 column 7");
}

}  // namespace
}  // namespace record
