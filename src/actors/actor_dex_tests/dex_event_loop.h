#pragma once

#include <functional>
#include <optional>
#include <string>

#include "api_dex/dex_test_requests.h"
#include "async/channel.h"
#include "async/time.h"
#include "async/watch.h"
#include "dex_runner/collect_http.h"
#include "dex_runner/collect_traceroute.h"
#include "settings/tunnel.h"

namespace actor_dex_tests {

// The edge to which the tunnel is connected.
struct ConnectedPeer {
  std::optional<std::string> colo_name;
  std::optional<std::string> metal_hostname;
  ip::Address peer_ip;
  edge::ConnectionDataPlane data_plane{};
  vayl_stats::TunnelConnectionProtocol tunnel_type{};
};

// What tests need to know of the daemon while they run.
struct Conditions {
  bool is_suspended = false;
  bool is_connected = false;
  std::optional<ConnectedPeer> connected_peer;
};

// The result of one run, and the session under which it is uploaded.
struct DexResult {
  api_dex::DexTest test;
  api_session::GuildSessionContext session;
};

// How tests are run. Tests of this module replace it.
struct DexTestRunner {
  std::function<async::Task<dex_runner::HttpTestResult>(dex_runner::CollectHttpParams)>
      run_http_get_test = dex_runner::run_http_get_test;
  std::function<async::Task<error::Result<dex_runner::TracerouteWrapper>>(
      std::string host, std::function<std::optional<ip::Address>()> connected_peer)>
      run_traceroute_test = dex_runner::run_traceroute_test;
};

struct DexTaskArguments {
  dex::DexTestDefinition definition;  // not of an unknown kind
  async::Duration offset{};           // of the first run
  settings::VaylTunnelProtocol reg_tunnel_type{};
  api_session::GuildSessionContext session;

  std::string to_debug() const;  // what the definition does not say, without secrets
};

// What all tests share.
struct DexHandle {
  async::WatchReceiver<Conditions> conditions;
  async::UnboundedSender<DexResult> results;
  DexTestRunner runner;
};

// Runs one test again and again, at most every five minutes. A run that falls into a time without a
// tunnel, or in which the computer sleeps, is made up for right after it: a daily test would never
// run on a Mac that is started each morning. Never returns.
async::Task<> dex_event_loop(DexTaskArguments arguments, DexHandle handle);

}  // namespace actor_dex_tests
