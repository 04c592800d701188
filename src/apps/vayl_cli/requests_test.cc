// What each command asks of the daemon, and what it refuses by itself.

#include "vayl_cli/test_daemon.h"

namespace vayl_cli {
namespace {

using testing::HasSubstr;
using Cases = std::vector<std::pair<std::string, std::string>>;

async::Task<> expect_sent(TestDaemon* daemon, Cases cases) {
  for (const auto& [line, request] : cases)
    EXPECT_EQ((co_await daemon->run(line)).sent, request) << line;
}

async::Task<> expect_refused(TestDaemon* daemon, int status, Cases cases) {
  for (const auto& [line, complaint] : cases) {
    const Ending ending = co_await daemon->run(line);
    EXPECT_EQ(ending.status, status) << line;
    EXPECT_THAT(ending.errors, HasSubstr(complaint)) << line;
    EXPECT_EQ(ending.output + ending.sent, "") << line;
  }
}

ASYNC_TEST(Requests, WordsBecomeTheValuesOfTheSameMeaning) {
  TestDaemon daemon;
  co_await expect_sent(
      &daemon,
      {
          {"connect", R"({"set_always_on":true})"},
          {"--accept-tos disconnect", R"({"set_always_on":false})"},
          {"mode vayl+dot", R"({"set_mode":"VaylWithDnsOverTls"})"},
          {"mode tunnel_only", R"({"set_mode":"TunnelOnly"})"},
          {"proxy port 65535", R"({"set_vayl_proxy_port":65535})"},
          {"api endpoint set 2001:db8::1", R"({"set_vayl_override_ip":"2001:db8::1"})"},
          {"environment set FedRAMP-High", R"({"set_compliance_environment":"fedramp_high"})"},
          {"global-acceleration override global-acceleration",
           R"({"set_global_acceleration_override":"GlobalAcceleration"})"},
          {"override 0123456", R"({"override_code":123456})"},
          {"override unlock 4294967295", R"({"override_code":4294967295})"},
          {"override generate 3", R"({"get_override_code":3})"},
          {"uninstall-protection unlock --device 7",
           R"({"unlock_uninstall_protection":{"device_code":7}})"},
          {"uninstall-protection unlock --account t",
           R"({"unlock_uninstall_protection":{"account_token":"t"}})"},
          {"dns families off", R"({"set_families_mode":"Off"})"},
          {"dns log disable", R"({"set_enable_dns_logs":false})"},
          {"dns fallback add corp", R"({"add_fallback_domain":["corp","CLI add"]})"},
          {"dns fallback remove corp", R"({"clear_fallback_domain":["corp",null]})"},
          {"hostname update a --rename b",
           R"({"mesh_dns":{"Update":{"hostname":"a","rename":"b","canonical":false}}})"},
          {"trusted wifi enable", R"({"set_disable_wi_fi":true})"},
          {"tunnel ip add 2001:db8::1",
           R"({"add_excluded_i_p":["2001:db8::1/128","CLI exclude"]})"},
          {"tunnel ip remove-range 10.0.0.0/8", R"({"clear_excluded_i_p":["10.0.0.0/8",null]})"},
          {"tunnel host add a.example", R"({"add_excluded_host":["a.example","CLI exclude"]})"},
          {"tunnel protocol set WireGuard", R"({"set_tunnel_protocol":"wireguard"})"},
          {"tunnel masque-options set h3-only",
           R"({"set_masque_protocol_options":{"masque_http_version":"h3_only"}})"},
          {"tunnel pmtud enable", R"({"set_pmtud_enabled":true})"},
          {"tunnel pmtud enable 30", R"({"set_pmtud_enabled":{"search_interval_secs":30}})"},
          {"debug connectivity-check enable", R"({"set_disable_connectivity_checks":false})"},
          {"debug posture -r", R"({"run_device_posture":"Json"})"},
          {"debug power-state sleep", R"({"inject_power_event":"Suspend"})"},
          {"debug extra reconnect --keep-state",
           R"({"reconnect_extra_logging":{"force":false,"keep_state":true}})"},
          {"stats", R"({"get_stats":"Text"})"},
          {"--json stats", R"({"get_stats":"Json"})"},
          {"stats enhanced", R"({"get_enhanced_stats":{"metric":null,"group_by":null}})"},
          {"stats enhanced -g a,b -m x -g c",
           R"({"get_enhanced_stats":{"metric":"x","group_by":["a","b","c"]}})"},
          {"vnet", R"("refresh_registration" "get_registration_info")"},
          {"vnet Prod", R"({"set_virtual_network":"Prod"})"},
          {"trusted ssid list", ""},
      });
}

ASYNC_TEST(Requests, EachResetHasItsOwnKindOfNothing) {
  TestDaemon daemon;
  co_await expect_sent(&daemon, {
                                    {"tunnel mtu reset", R"({"set_tunnel_m_t_u":null})"},
                                    {"tunnel endpoint reset", R"({"set_custom_endpoint":[]})"},
                                    {"tunnel host reset", R"("exclude_private_ips")"},
                                    {"dns gateway-id reset", R"({"set_gateway_id":[]})"},
                                    {"dns endpoint reset", R"("clear_doh_endpoint")"},
                                    {"debug log-filter reset", R"({"set_dynamic_log_filter":""})"},
                                    {"global-acceleration override clear",
                                     R"({"set_global_acceleration_override":null})"},
                                });
}

ASYNC_TEST(Requests, TheOlderWayToNameAnInterfaceReplacesTheOthers) {
  TestDaemon daemon;
  EXPECT_EQ((co_await daemon.run("debug pcap start")).sent,
            R"({"start_packet_capture":{"interfaces":[{"InterfaceName":"_default"},)"
            R"({"InterfaceName":"_tun"}],"packet_size":160,"time_limit":{"secs":300,"nanos":0},)"
            R"("size_limit_mb":5}})");
  const Ending older = co_await daemon.run("debug pcap start -i en0 en1");
  EXPECT_THAT(older.sent, HasSubstr(R"("interfaces":[{"InterfaceName":"en1"}])"));
  EXPECT_THAT(older.errors, HasSubstr("will be deprecated in a future release.\n\n"));
}

ASYNC_TEST(Requests, FiltersOfTargetsAreSetsAndTheLastTagWins) {
  TestDaemon daemon;
  const std::string sent =
      (co_await daemon.run("target list -a a=1 --attribute a=2,3 --hostname z,b z -p --desc")).sent;
  EXPECT_THAT(sent, HasSubstr(R"("attributes":{"a":"2,3"},"hostnames":["b","z"],)"));
  EXPECT_THAT(sent, HasSubstr(R"("protocol":[])"));
  EXPECT_THAT(sent, HasSubstr(R"("order_desc":true)"));
  EXPECT_THAT(sent, HasSubstr(R"({"per_page":25,"page_id":null,"strategy":{"MaxItems":250}})"));
  EXPECT_THAT((co_await daemon.run("--no-paginate target list --max-items 3")).sent,
              HasSubstr(R"("strategy":"NoPaginate")"));
}

ASYNC_TEST(Requests, WhatIsIncludedCanBeListedAndResetButNotChanged) {
  TestDaemon daemon;
  daemon.config.split_config.mode = settings::SplitConfig::Include;
  co_await expect_sent(&daemon, {{"tunnel ip list", R"("get_include_routes")"},
                                 {"tunnel host list", R"("get_included_hosts")"},
                                 {"tunnel ip reset", R"("exclude_private_ips")"}});
  co_await expect_refused(&daemon, 1,
                          {{"tunnel ip add 10.0.0.1", "Not yet implemented.\n"},
                           {"tunnel host remove a", "Not yet implemented.\n"}});
}

ASYNC_TEST(Requests, WhatCannotBeSentIsRefusedHere) {
  TestDaemon daemon;
  co_await expect_refused(
      &daemon, 1,
      {
          {"dns gateway-id set " + std::string(65, 'g'), "Gateway IDs are at most 64 bytes long"},
          {"trusted ssid add " + std::string(33, 's'), "SSIDs are at most 32 bytes long"},
          {"trusted ssid reset",
           R"(Not yet implemented. Run "trusted ssid remove" for each SSID.)"},
          {"target list --page-id YWJj", "Invalid `--page-id` was provided.\n"},
          {"debug pcap start --time-limit-min 307445734561825861", "The time limit is at most"},
          {"tunnel endpoint set [fe80:1111:2222:3333:4444:5555:6666:7777%4000000000]:65535",
           "at most 54 bytes"},
      });
}

ASYNC_TEST(Requests, MisuseNeverReachesTheDaemon) {
  TestDaemon daemon;
  co_await expect_refused(
      &daemon, 2,
      {
          {"", "Usage: vayl-cli [OPTIONS] <COMMAND>"},
          {"override", "Usage: vayl-cli override"},
          {"override 1 show", "unexpected argument 'show'"},
          {"override unlock 4294967296", "invalid value"},
          {"status --json", "unknown option '--json'"},
          {"mode posture_only", "expected one of vayl, doh,"},
          {"hostname update a", "'--rename' or '--canonical' is required"},
          {"uninstall-protection unlock --device 1 --account a", "exclude each other"},
          {"tunnel ip add 192.0.2.0/24", "invalid value"},
          {"tunnel ip add-range 192.0.2.7", "invalid value"},
          {"proxy port 0", "expected a number from 1 to 65535"},
          {"tunnel pmtud enable 0", "expected a number from 1 to"},
          {"target list -a =b=c", "expected a key before '='"},
          {"target list -a a==c", "expected a value after '='"},
          {"target list -a a", "expected a value after '='"},
          {"target list -a a=b=c", "invalid key value pair"},
          {"target list --hostname a,,b", "value cannot be empty"},
          {"target list --hostname", "needs a value"},
          {"target list --page-id a*", "Failed to decode value"},
      });
}

ASYNC_TEST(Requests, WaitAsLongAsTheyAreToldToButAReconnectionHalfAMinute) {
  TestDaemon daemon;
  daemon.is_silent = true;
  for (auto [line, seconds] : {std::pair("status", 35),
                               {"-t 5 status", 5},
                               {"-t 5 debug extra reconnect", 30},
                               {"debug extra reconnect", 35}}) {
    const async::Instant start = async::now();
    EXPECT_EQ((co_await daemon.run(line)).errors,
              "Error communicating with daemon: The IPC call hit a timeout and could not be "
              "processed\n");
    EXPECT_EQ(async::now() - start, std::chrono::seconds(seconds)) << line;
  }
}

}  // namespace
}  // namespace vayl_cli
