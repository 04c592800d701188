/*
 * Puts a fixed set of requests to the daemon over one connection and turns the outcomes into
 * archive files and typed lookups. A failed connection is kept inside Daemon, and ask_daemon
 * reports it as the error of the whole state. Otherwise the requests are awaited together, and a
 * request that fails leaves its error text in its own field without spoiling the others. The
 * finished state is only read: daemon_state_files renders it, while configuration_of and
 * registration_of lend pointers that callers must not use after the state is gone.
 */
#include "vayl_diag/daemon_answers.h"

#include "async/join.h"
#include "events/span.h"
#include "text/quote.h"
#include "url/passwords.h"

namespace vayl_diag {
namespace {

namespace request = vayl_ipc::request;
using async::Task;

constexpr std::chrono::seconds answer_limit(5);

// Sends one request and reduces an error to its text, the form in which DaemonAnswers stores
// failures.
template <class Request>
Task<DaemonAnswers::Answer<Request>> op(const Daemon* daemon, Request what) {
  auto answer = co_await daemon->send(std::move(what));
  if (!answer) co_return std::unexpected(answer.error().to_text());
  // A void answer has no value to move out, so success is an empty expected.
  if constexpr (std::is_void_v<typename Request::Answer>) {
    co_return {};
  } else {
    co_return *std::move(answer);
  }
}

// Text passes through unchanged; the template below formats the other types. For a string both
// fit, and the plain function wins.
std::string words(const std::string& text) { return text; }
template <text::Displayable T>
std::string words(const T& value) {
  return std::string(text::of(value));
}

// The daemon can answer successfully that there is no registration. That becomes the same text as
// its MissingRegistration error, so later code has one failure case to handle instead of two.
std::expected<registration::RegistrationInfo, std::string> registered(
    DaemonAnswers::Answer<request::GetRegistrationInfo> answer) {
  if (!answer) return std::unexpected(answer.error());
  if (!*answer)
    return std::unexpected(
        vayl_ipc::IpcError::of(vayl_ipc::IpcStatus::MissingRegistration).to_text());
  return **std::move(answer);
}

}  // namespace

Task<Daemon> Daemon::connect() {
  auto client = co_await vayl_ipc::AsyncIpcClient::connect();
  if (!client) co_return Daemon(std::unexpected(vayl_ipc::ChannelError{client.error().to_text()}));
  co_return Daemon(*std::move(client));
}

Task<DaemonState> ask_daemon(Daemon* daemon) {
  SPAN_INFO(span, "get_vayl_ipc_info");
  // Without a connection one error stands for the whole state, and no request is made.
  if (!daemon->client()) co_return std::unexpected(daemon->client().error().to_text());
  // Must come before the requests, since op() names no time limit of its own. Waiting for all at
  // once keeps a silent daemon to about 5 seconds, where thirteen requests in turn could take 65.
  daemon->set_timeout(answer_limit);
  constexpr auto json = vayl_ipc::OutputFormat::Json;
  // The names bind by position, so a new request needs the same place here and in the join. The
  // outcome of the last one is dropped.
  auto [status, settings, vayl_stats, dns_stats, network, posture, dex, registration, stats,
        enhanced, fallbacks, in_flight, stopped] =
      co_await async::join(
          op(daemon, request::GetDaemonStatus{}), op(daemon, request::GetSettingsAndSources{}),
          op(daemon, request::GetVaylStats{}), op(daemon, request::GetVaylDnsStats{}),
          op(daemon, request::GetNetworkInfo{}), op(daemon, request::GetDevicePosture{json}),
          op(daemon, request::GetDexData{}), op(daemon, request::GetRegistrationInfo{}),
          op(daemon, request::GetStats{json}), op(daemon, request::GetEnhancedStats{}),
          op(daemon, request::GetDefaultDnsFallbacks{}), op(daemon, request::InFlightRequests{}),
          op(daemon, request::StopPacketCapture{}));
  co_return DaemonAnswers{std::move(status),     std::move(settings),
                          std::move(vayl_stats), std::move(dns_stats),
                          std::move(network),    std::move(posture),
                          std::move(dex),        registered(std::move(registration)),
                          std::move(stats),      std::move(enhanced),
                          std::move(fallbacks),  std::move(in_flight)};
}

// The same twelve files are produced whatever happened. If the daemon could not be asked, each
// holds that reason.
Entries daemon_state_files(const DaemonState& state) {
  // Settings may hold URLs with credentials.
  auto text = [&](auto DaemonAnswers::* field) -> std::string {
    if (!state) return state.error();
    const auto& answer = (*state).*field;
    return answer ? url::without_passwords(words(*answer)) : answer.error();
  };
  auto status = [&]() -> std::string {
    if (!state) return state.error();
    return state->status ? "Ok(" + to_debug(*state->status) + ")"
                         : "Err(" + text::quoted(state->status.error()) + ")";
  };
  return {{"vayl-status.txt", status()},
          {"vayl-settings.txt", text(&DaemonAnswers::settings)},
          {"vayl-tunnel-stats.txt", text(&DaemonAnswers::vayl_stats)},
          {"vayl-dns-stats.txt", text(&DaemonAnswers::dns_stats)},
          {"vayl-account.txt", text(&DaemonAnswers::registration_info)},
          {"vayl-network.txt", text(&DaemonAnswers::network_info)},
          {"vayl-device-posture.txt", text(&DaemonAnswers::device_posture)},
          {"vayl-dex-data.txt", text(&DaemonAnswers::dex_data)},
          {"vayl-stats.txt", text(&DaemonAnswers::stats)},
          {"histogram-stats.txt", text(&DaemonAnswers::enhanced_stats)},
          {"vayl-dns-fallbacks.txt", text(&DaemonAnswers::default_dns_fallbacks)},
          {"in_flight_requests.txt", text(&DaemonAnswers::in_flight_requests)}};
}

// Null both without a connection and when only the settings request failed.
const settings::GlobalConfiguration* configuration_of(const DaemonState& state) {
  return state && state->settings ? state->settings->config.get() : nullptr;
}

// Points into `state`, so it must not outlive it.
const registration::RegistrationInfo* registration_of(const DaemonState& state) {
  return state && state->registration_info ? &*state->registration_info : nullptr;
}

}  // namespace vayl_diag
