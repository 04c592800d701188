// What the daemon's answers look like, to people and to scripts.

#include "daemon_status/daemon_status.h"
#include "mesh_dns/records.h"
#include "network_info/network_info.h"
#include "network_info/tunnel_interface.h"
#include "vayl_cli/connection_output.h"
#include "vayl_cli/test_daemon.h"
#include "vayl_ipc/answers.h"
#include "vayl_ipc/transient_update.h"
#include "vayl_stats/vayl_stats.h"

namespace vayl_cli {
namespace {

using testing::EndsWith;
using testing::HasSubstr;
using vayl_ipc::IpcStatus;

struct Case {
  std::string line;
  vayl_ipc::IpcResponse reply;  // to each request
  std::string text;
  std::string json;
};

// Results stand on the standard output, failures on the standard error, and nothing on the other.
async::Task<> expect(TestDaemon* daemon, int status, std::vector<Case> cases) {
  for (const auto& [line, reply, text, json] : cases) {
    const Ending plain = co_await daemon->run(line, {reply, reply});
    const Ending scripted = co_await daemon->run("--json " + line, {reply, reply});
    EXPECT_EQ(plain.status, status) << line;
    EXPECT_EQ(status == 0 ? plain.output : plain.errors, text + "\n") << line;
    EXPECT_EQ(compact(status == 0 ? scripted.output : scripted.errors), json) << line;
    EXPECT_EQ(status == 0 ? scripted.errors : scripted.output, "") << line;
  }
}

std::string string(const char* text) { return text; }
uuid::Uuid uuid_ending_in(std::uint8_t last) {
  uuid::Uuid id;
  id.bytes.back() = last;
  return id;
}

daemon_status::DaemonStatus degraded() {
  return daemon_status::Connected{.network_health = daemon_status::NetworkDegraded{0.1f, 300}};
}

ASYNC_TEST(Output, OfSmallAnswers) {
  TestDaemon daemon;
  daemon.registration.emplace();
  daemon.config.enable_pmtud = true;
  daemon.config.disable_for_networks = {"b", "A"};
  EXPECT_EQ((co_await daemon.run("--json connect")).output, "{\n  \"status\": \"Success\"\n}\n");
  co_await expect(
      &daemon, 0,
      {
          {"status", degraded(),
           "Status update: Connected\nNetwork: " + degraded().reason().to_text(),
           R"({"status":"Connected","reason":{"NetworkDegraded":{"loss_percent":0.1,"rtt_ms":300}}})"},
          {"tunnel mtu reset",
           {},
           "Tunnel MTU override cleared.\nAutomatic MTU detection (PMTUD) restored.",
           R"({"status":"Success"})"},
          {"override show", std::uint64_t{0}, "No override currently set",
           R"({"set":false,"ends_in_secs":0})"},
          {"override 1", std::uint64_t{2}, "Override successful: 2 hours", R"({"hours":2})"},
          {"override local-network show", ~std::uint64_t{0},
           "Local Network access ends after the next reconnection",
           R"({"allowed":true,"ends_in_secs":18446744073709551615,"ends_after_reconnection":true})"},
          {"debug alternate-network", string(""), "<None>", R"({"network":null})"},
          {"debug posture", string(""), "", "[]"},
          {"debug dex", string(R"({"a":1})"), "{\n  \"a\": 1\n}", R"({"a":1})"},
          {"debug task-dump", string("tasks\n\n"), "tasks", R"("tasks\n\n")"},
          {"trusted ssid list", {}, "Trusted SSIDs:\nA\nb", R"(["A","b"])"},
          {"tunnel ip list", string(R"([["10.0.0.0/8","lan"],["::1/128",null]])"),
           "Excluded routes:\n  10.0.0.0/8 (lan)\n  ::1/128",
           R"({"mode":"exclude","routes":[{"value":"10.0.0.0/8","description":"lan"},)"
           R"({"value":"::1/128","description":""}]})"},
          {"dns default-fallbacks", vayl_ipc::DefaultDnsFallbacks(), "disabled",
           R"({"disabled":true})"},
          {"mdm get-configs", string(R"({"active":"a","available":["a","b"]})"),
           "MDM Configurations:\n  Active: a\n  Available:\n    a\n    b",
           R"({"active":"a","available":["a","b"]})"},
          {"hostname list",
           mesh_dns::MeshDnsResult(mesh_dns::Hostnames{{{"a", true}, {"b", false}}}),
           "a (canonical)\nb",
           R"({"hostnames":[{"hostname":"a","canonical":true},{"hostname":"b","canonical":false}]})"},
          {"hostname clear", mesh_dns::MeshDnsResult(mesh_dns::Cleared{{{"a", true}}}),
           "Cleared hostname a", R"({"cleared":"a"})"},
          {"registration devices", string(R"([{"id":"1","type":"Mac","active":true}])"),
           "Device ID: 1\nOS: Mac\nName: \nModel: \nActive: true",
           R"([{"device_id":"1","os":"Mac","name":"","model":"","active":true}])"},
      });
}

ASYNC_TEST(Output, GivesTheTerminalNoOrdersOfOthers) {
  TestDaemon daemon;
  daemon.config.disable_for_networks = {"a\x1b]0;owned\a\x1b[1m", "b\u009b2J\r"};
  EXPECT_EQ((co_await daemon.run("trusted ssid list")).output,
            "Trusted SSIDs:\na\ufffd]0;owned\ufffd\x1b[1m\nb\ufffd2J\ufffd\n");
}

ASYNC_TEST(Output, NeedsTheSettingsOnlyWhereTheyAreShown) {
  TestDaemon daemon;
  daemon.refuses_settings = true;
  EXPECT_EQ((co_await daemon.run("disconnect")).output, "Success\n");
  EXPECT_THAT((co_await daemon.run("trusted ssid list")).errors,
              testing::StartsWith("Error: The daemon's answer is too long to be sent."));
}

ASYNC_TEST(Output, OfConnectingSaysWhatIsMissing) {
  TestDaemon daemon;
  EXPECT_THAT((co_await daemon.run("connect")).output, HasSubstr("registration is missing"));
  daemon.registration.emplace();
  EXPECT_EQ((co_await daemon.run("connect")).output, "Success\n");
}

ASYNC_TEST(Output, SaysThatTheProxyNeedsAnotherProtocol) {
  TestDaemon daemon;
  const auto advice = HasSubstr("tunnel protocol set MASQUE");
  EXPECT_EQ((co_await daemon.run("mode proxy")).output, "Success\n");
  daemon.config.vayl_tunnel_protocol = settings::VaylTunnelProtocol::Wireguard;
  EXPECT_THAT((co_await daemon.run("mode proxy")).output, advice);
  daemon.config.organization = {.name = "acme"};
  EXPECT_THAT((co_await daemon.run("mode proxy")).output,
              AllOf(HasSubstr("does not work over WireGuard"), Not(advice)));
  daemon.config.organization.reset();
  EXPECT_EQ((co_await daemon.run("mode vayl")).output, "Success\n");
  daemon.config.operation_mode = settings::OperationMode::VaylProxy;
  EXPECT_EQ((co_await daemon.run("tunnel protocol set MASQUE")).output, "Success\n");
  EXPECT_THAT((co_await daemon.run("tunnel protocol set WireGuard")).output, advice);
}

ASYNC_TEST(Output, OfARefreshSaysThatThePolicyCannotBeUsed) {
  TestDaemon daemon;
  EXPECT_EQ((co_await daemon.run("mdm refresh")).output, "Success\n");
  const Ending refused = co_await daemon.run("mdm refresh", {vayl_ipc::IpcStatus::OtherError});
  EXPECT_EQ(refused.status, 1);
  EXPECT_THAT(refused.errors, HasSubstr("The managed policy file cannot be used."));
}

ASYNC_TEST(Output, OfARegistration) {
  using managed_networks::Fingerprint, managed_networks::Tls;
  const std::optional info = registration::RegistrationInfo{
      .id = identifiers::GuildRegistrationId{uuid_ending_in(1)},
      .device_id = {uuid_ending_in(2)},
      .public_key = {0x0a, 0xff},
      .managed = true,
      .account = registration::VaylAccount::Team{.id = {uuid_ending_in(3)}, .organization = "Acme"},
      .alternate_networks = {{{"office", Tls{"10.0.0.1:443", Fingerprint{{0xab}}}}, {"odd"}}},
      .virtual_networks = {{"1", "one", "first", true}, {"2", "two", "", false}},
      .virtual_network_in_use = "2"};
  TestDaemon daemon;
  co_await expect(
      &daemon, 0,
      {
          {"registration show", info,
           "Account type: Team\nID: 00000000-0000-0000-0000-000000000001\n"
           "Device ID: 00000000-0000-0000-0000-000000000002\nPublic key: 0aff\n"
           "Account ID: 00000000000000000000000000000003\nOrganization: Acme",
           R"({"id":"00000000-0000-0000-0000-000000000001",)"
           R"("device_id":"00000000-0000-0000-0000-000000000002","public_key":"0aff","managed":true,)"
           R"("account":{"type":"team","id":"00000000000000000000000000000003","organization":"Acme"},)"
           R"("alternate_networks":[{"name":"office","type":"tls","tls_endpoint":"10.0.0.1:443",)"
           R"("sha256_fingerprint":"ab"},{"name":"odd","type":"unknown"}]})"},
          // The refresh gets this reply too, and fails.
          {"vnet", info,
           "Currently selected: 2\n\nVirtual Networks:\n"
           "  ID: 1\n  Name: one\n  Comment: first\n  Default: true\n\n"
           "  ID: 2\n  Name: two\n  Comment: \n  Default: false",
           R"({"active_vnet_id":"2","virtual_networks":[)"
           R"({"id":"1","name":"one","description":"first","default":true},)"
           R"({"id":"2","name":"two","description":"","default":false}]})"},
      });
}

TEST(Output, OfTheTunnelsStatisticsKeepsTheDigitsOfAFloat) {
  const vayl_stats::VaylStats stats{.v4_endpoint = {192, 0, 2, 1},
                                    .v6_endpoint = {0x2001, 0xdb8, 0, 0, 0, 0, 0, 1},
                                    .estimated_loss = 0.1f,
                                    .edge_info = {{"AMS", "7"}}};
  EXPECT_EQ(
      tunnel_stats_output(stats).json.to_json(),
      R"({"v4_endpoint":"192.0.2.1","v6_endpoint":"2001:db8::1","vayl_is_on":false,)"
      R"("secs_since_last_handshake":-1,"bytes_sent":0,"bytes_received":0,)"
      R"("estimated_latency_ms":-1,"estimated_loss":0.1,"protocol":"Tunnel is not connected",)"
      R"("tls":null,"edge":{"colo":"AMS","metal":"7"}})");
  EXPECT_EQ(global_acceleration_output(
                {.vayl_stats = stats,
                 .global_acceleration_override = settings::GlobalAccelerationOverride::Anycast})
                .text,
            "Tunnel endpoints: 192.0.2.1, 2001:db8::1\nEdge info: colo=AMS metal=7\n"
            "No Global Acceleration configured\nGlobal Acceleration override: Anycast");
}

TEST(Output, OfTheNetworkHasTheFirstInterfacesAndAllServers) {
  const auto network = record::from_json<network_info::NetworkInfo>(R"({
      "v4_iface": {"name": "en0", "id": "A", "addr": "10.0.0.2", "kind": {"WiFi": {"ssid": "Cafe"}}},
      "v6_iface": null, "dns_servers": [{"address": "10.0.0.1"}], "captive_network": true,
      "setup_dns": ["10.0.0.1"], "non_primary_interfaces": []})");
  const CliOutput output = network_output(network.value(), {{.name = "utun4", .index = 9}});
  EXPECT_EQ(
      output.json.to_json(),
      R"({"v4_iface":{"id":"A","name":"en0","address":"10.0.0.2","kind":"wifi","ssid":"Cafe"},)"
      R"("dns_servers":["10.0.0.1","10.0.0.1"],"captive_portal_detected":true,)"
      R"("tunnel_iface":{"index":9,"name":"utun4"}})");
  EXPECT_THAT(output.text, HasSubstr("10.0.0.1:53"));
  EXPECT_THAT(output.text, HasSubstr("VAYL Tunnel Interface:\nInterface Index: 9\n"));
}

ASYNC_TEST(Output, OfTargetsTellsHowToGoOn) {
  vayl_ipc::Target target{
      .hostname = "db", .ips = {{ip::Address(10, 0, 0, 1), "prod"}}, .usernames = {"a", "", "b"}};
  for (char name = 'a'; name <= 'k'; ++name) target.attributes[{name}] = {"x", "y"};
  const vayl_ipc::TargetPage page{{25, api_request::PageId{3, "next", 25}}, {target}};
  const std::string next = page.info.page_id->encode();

  TestDaemon daemon;
  const std::string table = (co_await daemon.run("target list", {page})).output;
  EXPECT_THAT(table, HasSubstr("│ a: x, y    │ 10.0.0.1 (prod)      │ a, b      │ False "));
  EXPECT_THAT(table, HasSubstr("│ j: x, y    │"));
  EXPECT_THAT(table, HasSubstr("│ ... 1 more │"));
  EXPECT_THAT(table, EndsWith("╯\n\nDisplaying 1 results. For next batch of results, include the "
                              "flag: --page-id " +
                              next + "\n"));
  EXPECT_FALSE(table.contains('\x1b'));

  const Ending last = co_await daemon.run("--json target list --page-id " + next,
                                          {vayl_ipc::TargetPage{.info = {.per_page = 25}}});
  EXPECT_THAT(last.sent, HasSubstr(R"("page_id":{"index":3,"page":"next","per_page":25})"));
  EXPECT_EQ(compact(last.output), R"({"result_info":{"per_page":25,"page_id":null},"result":[]})");
}

ASYNC_TEST(Output, OfFailures) {
  auto refusal = [](std::string line, IpcStatus status, std::string text = "") {
    return Case{
        line, status, text.empty() ? "Error: " + status.to_text() : text,
        json::Value(json::Object{{"code", status.variant_name()}, {"error", status.to_text()}})
            .to_json()};
  };
  Case unregistered = refusal("registration show", IpcStatus::MissingRegistration);
  unregistered.reply = std::optional<registration::RegistrationInfo>();
  TestDaemon daemon;
  co_await expect(
      &daemon, 1,
      {
          unregistered,
          refusal("hostname set a", IpcStatus::NotFound),
          refusal("connect", vayl_ipc::ApiFailure{.code = 403}, "Error(403): Forbidden"),
          refusal("connect", vayl_ipc::ApiFailure{400, "No seats"}, "Error(400): No seats"),
          refusal("connect", vayl_ipc::ApiFailure{},
                  "Error: Failed to communicate with the VAYL API"),
          refusal(
              "target list", vayl_ipc::TargetApiError::TooManyTargets,
              "Targets search result exceeded supported limit.\n\nReduce the scope of the search "
              "with filter flags. Use --help to see supported flags."),
          {"connect", IpcStatus::Timeout,
           "Error communicating with daemon: The IPC call hit a timeout and could not be processed",
           R"({"code":"IpcError","error":"Timeout"})"},
          {"hostname update old --rename new", IpcStatus::NotFound,
           R"(Hostname "old" is not assigned to this device.)",
           R"({"code":"InvalidInput","error":"Hostname \"old\" is not assigned to this device."})"},
          {"debug network", string("{}"),
           "Failed to parse output: missing field `v4_iface` at line 1 column 2",
           R"({"code":"InvalidJsonOutput","error":"missing field `v4_iface` at line 1 column 2"})"},
      });
  EXPECT_THAT((co_await daemon.run("hostname clear", {IpcStatus::InvalidUserData})).errors,
              HasSubstr("Multiple hostnames are assigned"));
  EXPECT_THAT((co_await daemon.run("--json debug print-db")).errors,
              HasSubstr("\"code\": \"FailedToReadVaylDB\",\n  \"err\": "));
}

ASYNC_TEST(Listening, PrintsEachEventOnALineAndTheResultWhenTheDaemonIsLost) {
  TestDaemon daemon;
  daemon.registration.emplace();
  daemon.broadcasts = {vayl_ipc::DnsLog{"{ \"name\": \"a\" }"}, vayl_ipc::DnsLog{"no JSON"},
                       degraded()};
  const Ending ending = co_await daemon.run("--listen --json connect");
  EXPECT_EQ(ending.status, 0);
  EXPECT_EQ(ending.errors, "Disconnected from daemon\n");
  EXPECT_EQ(ending.output, R"({"dns_log":{"name":"a"}}
{"dns_log":"no JSON"}
{"status":"Connected","reason":{"NetworkDegraded":{"loss_percent":0.1,"rtt_ms":300}}}
{"update":"ipc_error"}
{
  "status": "Success"
}
)");
  EXPECT_THAT((co_await daemon.run("-l connect")).output,
              HasSubstr("New DNS log: {\"name\":\"a\"}\n"));
}

ASYNC_TEST(Listening, OutlastsNeitherAFailureNorItsReader) {
  TestDaemon daemon;
  EXPECT_EQ((co_await daemon.run("--listen connect", {IpcStatus::NotAuthorized})).status, 1);
  daemon.is_read = false;
  EXPECT_EQ((co_await daemon.run("--listen status", {degraded()})).status, 1);
}

}  // namespace
}  // namespace vayl_cli
