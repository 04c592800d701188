/*
 * Measures the client's network paths and writes the results to two text reports. run_probes()
 * first gathers the destinations from the API hosts, the registration and the settings, then runs
 * the traceroutes and the connectivity checks side by side. Each of the two makes its own report
 * with create_report() and adds to it with append(); without a report it ends early and the other
 * goes on.
 */
#include "actor_debugging/probes.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <map>
#include <set>

#include "api_hosts/endpoint_manager.h"
#include "async/blocking.h"
#include "async/join.h"
#include "async/task_set.h"
#include "bus/send.h"
#include "captures/capture_format.h"
#include "connection_requests/requests.h"
#include "connectivity_report/connectivity_report.h"
#include "error/try.h"
#include "events/log.h"
#include "fs/directory.h"
#include "fs/status.h"
#include "fs/temporary_file.h"
#include "network_traces/network_traces.h"
#include "registration/registration.h"
#include "settings/global_configuration.h"
#include "settings/queries.h"

namespace actor_debugging {

namespace {

using namespace std::chrono_literals;

// Destinations with their purposes. An address that serves several purposes is traced once.
class TracerouteSet {
 public:
  void insert(const char* label, const ip::Address& address) {
    if (!address.is_unspecified()) destinations_[address.to_text()].insert(label);
  }
  void insert(const char* label, const std::string& host) { destinations_[host].insert(label); }
  void extend(const char* label, const auto& addresses) {
    for (const ip::Address& address : addresses) insert(label, address);
  }

  auto begin() const { return destinations_.begin(); }
  auto end() const { return destinations_.end(); }

 private:
  // Keyed by the text of an address or by a host name. If one address serves both the device API
  // and DoH, it has one key with two labels, and its trace is headed by both.
  std::map<std::string, std::set<const char*>> destinations_;
};

async::Task<TracerouteSet> destinations(settings::SharedConfiguration settings,
                                        registration::RegistrationState state) {
  TracerouteSet set;
  auto registration = state.get_registration();
  auto hosts = co_await api_hosts::EndpointManager::get().get_config();
  // Without a registration the consumer hosts are taken.
  bool is_team = registration && registration->secrets.registration_id.is_team();
  const auto& api = is_team ? hosts.gf : hosts.consumer;
  set.extend("Device API endpoint IPs", api.ips);
  set.insert("Device API endpoint hostname", api.api_sni.sni());
  if (registration) {
    for (const auto& endpoint : registration->config.endpoints) {
      set.insert("Tunnel IPs", endpoint.v4.address);
      set.insert("Tunnel IPs", endpoint.v6.address);
    }
  }
  auto resolvers = settings::doh_resolvers(*settings);
  set.extend("DoH resolver IPs", resolvers.ips);
  set.insert("DoH resolver hostname", resolvers.hostname);
  co_return set;
}

using Report = std::shared_ptr<fs::TemporaryFile>;

// A new file in the folder of such captures; null when there can be none.
async::Task<Report> create_report(captures::CaptureFormat format, const char* name,
                                  users::UserId user) {
  auto file = co_await async::blocking([=]() -> fs::Result<fs::TemporaryFile> {
    TRY(fs::create_dir_all_safe(format.path()));
    auto created = TRY(fs::TemporaryFile::create(format.path(), name, ".txt"));
    // The daemon creates the file, so it has to be handed to the user who is to read it.
    TRY(fs::set_owner(created.file(), user.value));
    return created;
  });
  if (!file) {
    LOG_WARN("Failed to create a report").with("err", file.error()).with("format", format);
    co_return nullptr;
  }
  // Comes after the change of owner, so a file that could not be handed over is not kept.
  file->keep();
  co_return std::make_shared<fs::TemporaryFile>(*std::move(file));
}

async::Task<> append(Report report, std::string text) {
  // The lambda holds its own copy of the shared pointer, so the file object lives until the write
  // is done, even if the caller is gone by then.
  auto written = co_await async::blocking([=] { return report->file().write_all(text + "\n\n"); });
  if (!written) LOG_WARN("Failed to write a report").with("err", written.error());
}

async::Task<> run_traceroutes(TracerouteSet set, users::UserId user) {
  auto report = co_await create_report(captures::CaptureFormat::traceroute(), "routes-", user);
  if (!report) co_return;
  async::TaskSet<std::string> traces;
  for (const auto& [destination, labels] : set) {
    // The traces run at the same time, and the joined labels become the task's name, which heads
    // its entry below.
    traces.spawn(fmt::format("{}", fmt::join(labels, ", ")),
                 network_traces::traceroute_text(
                     destination, {.probe_time_limit = 48s, .lookup_time_limit = 5s}));
  }
  while (!traces.empty()) {
    auto ended = co_await traces.next();
    // Entries come in the order in which the traces end; one without an outcome is left out.
    if (ended.outcome) co_await append(report, ended.name + ": " + *ended.outcome);
  }
}

async::Task<> run_connectivity_checks(settings::SharedConfiguration settings, users::UserId user) {
  auto format = captures::CaptureFormat::connectivity_checks();
  auto report = co_await create_report(format, "checks-", user);
  if (!report) co_return;
  connectivity_report::ConnectivityTargets targets{
      .outside_tunnel = settings->anycast_split_ips.excludes(settings->organization),
      .tunnel_endpoint = {}};
  // The connection actor may still be busy with the settings that this session has changed.
  auto connection = co_await bus::ask(connection_requests::GetVaylConnectionInfo{}, 10s);
  // No answer within 10 seconds, no connection and no peer address come to the same: the endpoint
  // stays empty and the checks run without it.
  if (connection && *connection && (*connection)->peer_addr)
    targets.tunnel_endpoint = (*connection)->peer_addr->address;
  co_await append(report, co_await connectivity_report::connectivity_checks(
                              std::move(targets), connectivity_report::round_trip_mtu_report()));
}

}  // namespace

async::Task<> run_probes(settings::SharedConfiguration settings,
                         registration::RegistrationState registration, users::UserId user) {
  auto set = co_await destinations(settings, std::move(registration));
  co_await async::join(run_traceroutes(std::move(set), user),
                       run_connectivity_checks(settings, user));
}

}  // namespace actor_debugging
