/*
 * Feeds small JSON responses through reading and conversion and checks the stored result. read()
 * appends members to one valid base response, and a member that repeats a key of the base takes
 * the place of the earlier one, which is how the tests break or change single values. converted()
 * goes on to the configuration. Both helpers expect success on the way: value() throws where a
 * step fails, so refusals are tested on the std::expected itself.
 */
#include "api_endpoints/registration_response.h"

#include <gmock/gmock.h>

#include "api_endpoints/registration_upkeep.h"

namespace api_endpoints {
namespace {

using testing::EndsWith;
using testing::HasSubstr;

// The base response's ID without its "t."; `other` serves wherever a test needs a different UUID.
const std::string device = "8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77";
const std::string other = "11111111-2222-4333-8444-555555555555";

// An organisation's smallest response, with `members` in it.
std::expected<VaylRegistrationResponse, record::ReadError> read(const std::string& members = "") {
  // The ports 0 and 7 in the addresses must not show up in results: the first peer gets the usual
  // ports, the second its own list.
  return record::from_value<VaylRegistrationResponse>(
      json::Value::parse(R"({
    "id": "t.)" + device +
                         R"(", "key": "AAAA",
    "account": {"account_type": "team", "id": ")" +
                         other + R"(", "managed": "mdm", "organization": "Acme"},
    "config": {"interface": {"addresses": {"v4": "172.16.0.2", "v6": "fd00::2"}},
               "peers": [{"public_key": "edge", "endpoint": {"v4": "192.0.2.1:0", "v6": "[::1]:0"}},
                         {"public_key": "b", "endpoint": {"v4": "192.0.2.2:7", "v6": "[::2]:7", "ports": [9]}}]}
    )" + (members.empty() ? "" : ", " + members) +
                         "}")
          .value());
}

registration::RegistrationConfig converted(const std::string& members = "") {
  return read(members).value().into_registration_config({}).value();
}

// Looking at v6 is enough to see the order, as endpoints_of() gives both addresses of a pair the
// same port.
std::string ports_of(const registration::RegistrationConfig& config) {
  std::string ports;
  for (const auto& pair : config.endpoints) ports += std::to_string(pair.v6.port) + " ";
  return ports;
}

TEST(RegistrationResponse, PortsFollowTheTunnelUnlessAPeerHasItsOwn) {
  EXPECT_EQ(ports_of(converted()), "443 4443 8095 8443 9 ");
  // The first peer's ports change with the tunnel, while the second keeps its 9. An unknown tunnel
  // type beside a curve25519 key gives the ports that are not Masque's.
  EXPECT_EQ(ports_of(converted(R"("key_type": "curve25519", "tunnel_type": "x")")),
            "2408 500 1701 4500 9 ");
  // An rsa key beside "wireguard" gives the Masque ports, the same as a response without tunnel
  // keys.
  EXPECT_EQ(ports_of(converted(R"("key_type": "rsa", "tunnel_type": "wireguard")")),
            "443 4443 8095 8443 9 ");
  EXPECT_EQ(converted().public_key, "edge");
}

TEST(RegistrationResponse, IsRefusedWhenItCannotBeUsed) {
  auto refusal = [](const std::string& members) {
    return read(members).value().into_registration_config({}).error().to_text();
  };
  // These three can be read and fail only in the conversion. The first has a team account but an
  // ID without the prefix.
  EXPECT_THAT(refusal(R"("id": ")" + device + '"'), EndsWith("must start with prefix 't.'"));
  EXPECT_THAT(refusal(R"("key": "?")"), HasSubstr("base64"));
  // Writes the configuration as nested arrays: first the interface with its two addresses, then an
  // empty list of peers.
  EXPECT_THAT(refusal(R"("config": [[["172.16.0.2", "fd00::2"]], []])"), EndsWith("no peers"));
  // These fail in the reading already: a token that is no UUID, a null where only absence is
  // allowed, codes without disable_for_time, and an IPv6 address in the IPv4 list.
  for (auto members : {R"("token": "x")", R"("is_connector": null)", R"("override_codes": {})",
                       R"("connector": {"additional_interfaces": {"ipv4": ["::1"]}})"}) {
    EXPECT_FALSE(read(members)) << members;
  }
}

// Devices that have gone back to this version must not lose their registration for what a later one
// has brought.
TEST(RegistrationResponse, LosesOnlyTheValuesThatThisVersionDoesNotKnow) {
  const auto policy = [](const std::string& members) {
    return converted(R"("policy": {"allowed_to_leave": false)" + members + "}");
  };
  EXPECT_FALSE(policy("").needs_refresh());
  // Neither value can be read, yet allowed_to_leave beside them must survive, and needs_refresh()
  // must tell that the policy is incomplete.
  const auto later = policy(R"(, "operation_mode": "something_new", "proxy_port": "any")");
  EXPECT_EQ(later.policy->allowed_to_leave, false);
  EXPECT_TRUE(later.needs_refresh());

  const auto account = [](const std::string& members) {
    return converted(R"("account": {"id": ")" + other + "\", " + members + "}").account;
  };
  // An unknown account type and an unknown "managed" value must each leave the organisation's name
  // readable.
  for (auto members : {R"("account_type": "alliance", "organization": "Acme")",
                       R"("account_type": "team", "managed": "half", "organization": "Acme")"})
    EXPECT_EQ(account(members).organization(), "Acme");
}

TEST(RegistrationResponse, TellsAUsersRegistrationFromTheDevices) {
  auto identifiers = [](const std::string& id) {
    return converted(R"("hardware_id": "h", "physical_device_id": ")" + id + '"')
        .device_identifiers;
  };
  // The physical ID equals the registration's without "t.", so this is the device's own
  // registration.
  EXPECT_TRUE(std::holds_alternative<registration::SystemUser>(identifiers(device)));
  EXPECT_EQ(std::get<registration::MultiUser>(identifiers(other)).physical_device_id->to_text(),
            other);
  // std::get would throw for a SystemUser, so this also checks that an unreadable physical ID
  // still gives a MultiUser.
  EXPECT_FALSE(std::get<registration::MultiUser>(identifiers("?")).physical_device_id);
}

TEST(RegistrationResponse, GivesThePolicyTheVersionAndTakesItsVirtualNetworks) {
  const std::string version = R"("version_config": {"target_client_version": "2"})";
  const auto config =
      converted(version + R"(, "policy": {"virtual_networks": {"allowed": [], "default": ")" +
                other + R"("}})");
  EXPECT_EQ(config.policy->version_config->target_client_version, "2");
  EXPECT_EQ(config.policy->allow_managed_deployments, true);
  // The networks must have moved: present in the configuration and gone from its policy.
  EXPECT_TRUE(config.virtual_networks && !config.policy->virtual_networks);
  // A false that the service sent is not overruled by the presence of a version.
  EXPECT_EQ(converted(version + R"(, "policy": {"allow_managed_deployments": false})")
                .policy->allow_managed_deployments,
            false);
  EXPECT_FALSE(converted(version).policy);
}

TEST(RegistrationResponse, OnlyAConnectorHasItsSettings) {
  const std::string connector =
      R"("connector": {"routes": {"ipv4": ["10.0.0.0/8"], "ipv6": ["fd00::/8"]}})";
  EXPECT_FALSE(converted(connector).connector_config);
  // One IPv4 and one IPv6 route are joined into a single list of two.
  EXPECT_EQ(converted(connector + R"(, "is_connector": true)").connector_config->routes.size(), 2u);
}

TEST(RegistrationResponse, ARotationWithoutATokenKeepsTheOldOne) {
  auto pieces = [](const std::string& members) {
    return VaylRegistrationResponseSecrets::from_response(read(members).value());
  };
  // The inputs are empty, so this token can only come from the response.
  const auto before = build_registration(converted(), {}, pieces(R"("token": ")" + other + '"'));
  const auto rotation = RotateKeysRequest::from_registration(before, {}).value();

  // The response has no token here, so the old one has to arrive through rotation.secrets. These
  // are copied into the call, which lets the last check use them again with a response that does
  // bring a token.
  const auto after = build_registration(converted(), rotation.secrets, pieces(""));
  EXPECT_EQ(after.secrets.api_token.value.to_text(), other);
  EXPECT_NE(after.secrets.public_key, before.secrets.public_key);
  EXPECT_EQ(
      build_registration(converted(), rotation.secrets, pieces(R"("token": ")" + device + '"'))
          .secrets.api_token.value.to_text(),
      device);
}

}  // namespace
}  // namespace api_endpoints
