/*
 * Checks the disconnected status, the base firewall, the time given to portal logins and the list
 * of fixed firewall exclusions. Each policy case starts from the same switched-on, registered
 * device on its home network and changes only what it is about. Status and firewall are then
 * computed from that one situation, so a case pins down both answers together. The exact
 * expectations on time need a clock that stands still while a test runs.
 */
#include "actor_connection/exclusions.h"
#include "actor_connection/test_world.h"

namespace actor_connection::test {
namespace {

using settings::EndTime;
using Change = std::function<void(Settings&, Situation&)>;

Situation at_home_after(const Change& change) {
  auto settings = std::make_shared<Settings>();
  settings->always_on = true;
  Situation situation{settings, registered(), home()};
  // The situation holds the same settings object, so what the change writes through the first
  // argument is also seen through the second.
  change(*settings, situation);
  return situation;
}

void lock_in_emergency(Settings& settings) {
  settings.switch_locked = true;
  // The emergency is optional and has to be created before its flag can be set. The status needs
  // the locked switch as well.
  settings.emergency_disconnect.emplace().disconnect = true;
}

ASYNC_TEST(Policy, NamesTheWeightiestReasonAndDecidesOnTheFirewall) {
  struct Case {
    std::string status;
    bool has_firewall;
    Change change;
  };
  const Case cases[] = {
      {"InternalTunnelError", true, [](Settings&, Situation&) {}},
      {"RegistrationMissing", false,
       [](Settings&, Situation& now) { now.registration = registration::NewInProgress{}; }},
      {"RegistrationMissing", true,
       [](Settings&, Situation& now) {
         // Loading but not overdue: the status already says that the registration is missing,
         // while the firewall stays up.
         now.registration = registration::Missing{.is_loading = true};
       }},
      {"RegistrationMissing", false,
       [](Settings&, Situation& now) {
         now.registration = registration::Missing{.is_loading = true, .is_overdue = true};
       }},
      {"RegistrationMissing", true,
       [](Settings& set, Situation& now) {
         // Differs from the case before only in the locked switch, which keeps the firewall up
         // past the overdue load.
         set.switch_locked = true;
         now.registration = registration::Missing{.is_loading = true, .is_overdue = true};
       }},
      {"RegistrationMissing", true,
       [](Settings&, Situation& now) {
         now.registration = registration::NewInProgress{.is_loading = true};
       }},
      {"EmergencyDisconnect", false,
       [](Settings& set, Situation& now) {
         lock_in_emergency(set);
         // Ends exactly now, which the strict comparison in the gate treats as over.
         now.admin_override_until = async::continuous_now();
       }},
      {"DisabledByOverride", true,
       [](Settings& set, Situation& now) {
         lock_in_emergency(set);
         set.unpause_time = EndTime::indefinitely();
         // One nanosecond ahead is enough for the gate to be Overridden, and this alone keeps the
         // firewall up during the pause.
         now.admin_override_until = async::continuous_after(1ns);
       }},
      {"Paused", false,
       [](Settings& set, Situation& now) {
         set.auto_connect = 10;
         set.unpause_time = EndTime::after(10min);
         // The network is removed too, which shows that a pause outranks NoNetwork.
         now.network = {};
       }},
      {"NoNetwork", true, [](Settings&, Situation& now) { now.network = {}; }},
      {"InternalTunnelError", true,
       [](Settings&, Situation& now) { (now.network = {}).captive_network = true; }},
      {"DisabledForWiFi", false,
       [](Settings& set, Situation& now) {
         set.disable_for_wifi = set.disable_for_ethernet = true;
         // The copy is made before the IPv4 entry becomes Ethernet, so IPv6 keeps the original
         // kind. Both flags then match, and Wi-Fi must win.
         now.network.v6_ifaces = now.network.v4_ifaces;
         now.network.v4_ifaces[0].kind = machine::Ethernet{};
       }},
      {"InternalTunnelError", true,
       [](Settings& set, Situation&) { set.disable_for_ethernet = true; }},
      {"InternalTunnelError", false,
       [](Settings& set, Situation&) { set.operation_mode = settings::OperationMode::VaylProxy; }},
  };
  // Serves as the fallback in every case. InternalTunnelError in the table therefore means that no
  // weightier reason was found.
  const DisconnectReason refused{DisconnectReason::ConnectionRuntimeFailure,
                                 daemon_status::ConnectionRuntimeFailure::VnetRejected};
  for (const Case& each : cases) {
    // Gives the index of the failing case. It works because the loop variable is a reference into
    // the array.
    SCOPED_TRACE(&each - cases);
    Situation situation = at_home_after(each.change);
    EXPECT_EQ(in_short(disconnected_reason(situation, {}, refused)), each.status);
    EXPECT_EQ(wants_base_firewall(situation), each.has_firewall);
  }
  co_return;
}

ASYNC_TEST(Policy, GivesAPortalAllTheTimeUnlessAnOrganisationDecides) {
  Settings settings;
  EXPECT_TRUE(captive_portal_fw_until({}, settings).is_indefinite());
  EXPECT_TRUE(captive_portal_fw_until(team_registration(), settings).is_none());
  settings.captive_portal = 180;
  EXPECT_EQ(captive_portal_fw_until(team_registration(), settings).remaining(), 180s);
  // Without the cap this would turn into -1 as a signed 64-bit count, and the time would be over
  // at once.
  settings.captive_portal = UINT64_MAX;
  EXPECT_FALSE(captive_portal_fw_until(team_registration(), settings).expired());
  co_return;
}

TEST(Exclusions, AreProbesWithAnAddressThenTheApiThenTheSpeedTest) {
  using managed_networks::Tls;
  const ip::Address probe(192, 0, 2, 5);
  Situation situation = at_home_after([&](Settings& settings, Situation& now) {
    auto registration = team_registration();
    registration.config.alternate_networks = {{"by name", Tls{"probe.example:443", {}}},
                                              {"by address", Tls{"192.0.2.5:443", {}}}};
    now.registration = registered(registration);
    settings.speed_test_settings.exclude_ips = {probe};
  });
  auto fixed = calculate_fixed_fw_ips(situation, {api_address});
  // The probe given by name adds nothing. The same address appears twice, first as a probe and
  // last from the speed test, so duplicates are kept.
  EXPECT_EQ(fixed.fixed_excluded_ips, (std::vector{probe, api_address, probe}));
  EXPECT_EQ(fixed.anycast_excludes, settings::AnycastSplitIps::gf_hardcoded_excludes());

  situation.registration = registered({});
  EXPECT_TRUE(calculate_fixed_fw_ips(situation, {}).anycast_excludes.empty());
}

}  // namespace
}  // namespace actor_connection::test
