/*
 * Gives the daemon fixed answers about DNS, the computer's load, an administrator's tests and a
 * speed test. The first two are filled in as structs. The other two are handed over as JSON text,
 * so a mistake in their form is not seen by the compiler and shows only when the app reads them.
 * Each call gives the same answer again, in whatever order they come.
 */
#include "app_pictures/measurements.h"

#include "ipc_manager/test_daemon.h"

namespace app_pictures {

using ipc_manager::answer;
using ipc_manager::DaemonCalls;

namespace {

// Four cases: a request that succeeded, one that failed, a traceroute, and a test without a name
// or a result. The times of the first are points on one clock, so its phases are differences: 16 -
// 1 = 15 for the name, 36 - 16 = 20 to connect, 66 - 36 = 30 to secure it, 146 - 66 = 80 of
// waiting and 171 - 146 = 25 for the response. In the traceroute, hop 2 answered none of 3
// packets, and hop 3 answered two, on average after 55.
constexpr auto experience_tests = R"([
  {"definition": {"test_id": "1", "name": "Wiki", "enabled": true,
                  "data": {"kind": "http", "host": "https://wiki.corp.example/start"}},
   "result": {"type": "http", "data": {"response": {
       "type": "Response", "status_code": 200, "domain_lookup_start": 1, "domain_lookup_end": 16,
       "connect_start": 16, "secure_connection_start": 36, "request_start": 66,
       "response_start": 146, "response_end": 171}}},
   "last_run": "2026-03-05T12:00:00Z"},
  {"definition": {"test_id": "2", "name": "Payroll, the old system in the second data center",
                  "enabled": true, "data": {"kind": "http", "host": "https://payroll.corp.example"}},
   "result": {"type": "http", "data": {"response": {
       "type": "Error", "error_message": "error sending request: connection refused"}}},
   "last_run": "2026-03-05T12:00:00Z"},
  {"definition": {"test_id": "3", "name": "Way to the wiki", "enabled": true,
                  "data": {"kind": "traceroute", "host": "wiki.corp.example"}},
   "result": {"type": "traceroute", "data": {"status": "DestinationReached", "hops": [
       {"ttl": 1, "ip": "192.168.1.1", "name": "router.lan.", "sent": 3, "rtts": [2, 3, 4]},
       {"ttl": 2, "ip": null, "name": null, "sent": 3, "rtts": []},
       {"ttl": 3, "ip": "203.0.113.5", "name": "core.provider.example.", "sent": 3,
        "rtts": [60, 50]}]}},
   "last_run": "2026-03-05T12:00:00Z"},
  {"definition": {"test_id": "4", "name": "", "enabled": true,
                  "data": {"kind": "http", "host": "https://new.corp.example"}},
   "result": null, "last_run": null}])";

// JSON within JSON: the value of "Success" is itself a text, hence the escaped quotes, and has to
// be parsed a second time. The compiler joins the pieces without anything between them, so each
// must bring its own commas. Throughput is in bits per second: the upload falls from 21 million
// outside the tunnel to 2.1 million inside. Only the inside half has a packet loss, so the other
// shows how a missing one is treated.
constexpr auto speed_test =
    R"({"Success": "{\"outside_tunnel\": {\"unloaded_latency_ms\": 12, \"jitter_ms\": 1.25,)"
    R"( \"download\": {\"throughput_bps\": 94000000, \"loaded_latency_ms\": 30, \"rpm\": 900},)"
    R"( \"upload\": {\"throughput_bps\": 21000000, \"loaded_latency_ms\": 41, \"rpm\": 900}},)"
    R"( \"inside_tunnel\": {\"unloaded_latency_ms\": 22, \"jitter_ms\": 16.25,)"
    R"( \"packet_loss_rate\": 0.002,)"
    R"( \"download\": {\"throughput_bps\": 84000000, \"loaded_latency_ms\": 34, \"rpm\": 900},)"
    R"( \"upload\": {\"throughput_bps\": 2100000, \"loaded_latency_ms\": 47, \"rpm\": 900}}}"})";

}  // namespace

void add_measurements(DaemonCalls& calls) {
  calls.get_vayl_dns_stats = [] {
    // The counts belong together: 19 successes and 1 timeout make 20, so 5 percent timed out.
    return answer<vayl_ipc::DnsStats>(vayl_ipc::DnsStats{.dns_proxy_enabled = true,
                                                         .avg_duration_millis = 12,
                                                         .timed_out = 1,
                                                         .success = 19,
                                                         .total = 20});
  };
  calls.get_system_load = [] {
    // Shares are fractions of 1, so 0.83 is 83 percent. The named programs make up only a part:
    // 0.125 + 0.011 = 0.136 of the 0.2 in use. The memory is 16 * 1024 * 1024 = 16'777'216 kB.
    return answer<api_wire::SystemLoadFfi>(api_wire::SystemLoadFfi{
        .cpu_pct = 0.2F,
        .cpu_pct_by_app = {{"Web Browser", 0.125F}, {"A program with a very long name", 0.011F}},
        .ram_used_pct = 0.83F,
        .ram_used_pct_by_app = {{"Web Browser", 0.31F}, {"Editor", 0.12F}},
        .ram_total_kb = 16'777'216,
        .num_cpus = 8,
        .disk_used_pct = 0.61F,
        .battery = {{0.82F, 133, true}},
        .wifi_signal = {{-63, 12}}});
  };
  calls.get_dex_data = [] { return answer<std::string>(experience_tests); };
  calls.get_speed_test_results_json = [] { return answer<std::string>(speed_test); };
}

}  // namespace app_pictures
