// Requests that switch on logs and captures for support staff, and collect them.

#include "actor_ipc/dispatcher.h"
#include "actor_ipc/interface_state.h"
#include "actor_ipc/topics.h"
#include "connection_requests/requests.h"
#include "connectivity_report/connectivity_report.h"
#include "debugging/messages.h"
#include "error/try.h"
#include "platform/paths.h"
#include "privileged_collection/privileged_collection.h"
#include "settings_manager/mutators.h"

namespace actor_ipc {
namespace {

using namespace std::chrono_literals;
namespace mutators = settings_manager;

// Users forget to switch logs off again. Those of connections grow fast.
constexpr async::Duration longest_dns_log = settings::FutureSystemTime::longest;
constexpr async::Duration longest_connection_log = 24h;

// Switching on again starts the period anew. A connection log enabled at 10:00 and once more at
// 15:00 is given 15:00 of the next day as its end. Switching off yields the empty time.
settings::FutureSystemTime end_of(bool enabled, async::Duration longest) {
  if (!enabled) return {};
  return {async::wall_now() + longest};
}

// Takes a finished message, because several of these orders carry a user or options. A status
// other than Success becomes the error of the outcome.
template <class Order>
Task<Outcome<>> order(Order message) {
  IpcStatus status = CO_TRY(co_await ask_actor(std::move(message)));
  if (status != IpcStatus::Success) co_return std::unexpected(std::move(status));
  co_return {};
}

// How a captive portal answers shows only in whole packets. Whoever sits at the Mac gets them for
// as long as that takes, on the Wi-Fi that is off until the capture has begun.
constexpr async::Duration longest_portal_capture = 1min;

// Yes only if the request names a single interface, the caller is at the Mac and that interface is
// off for now. The last question needs a co_await and is put only when the others have been
// passed.
Task<bool> is_for_portal(std::vector<dex_commands::DexCommandInterfaceArg> interfaces, Call call) {
  // The size test comes first because front() must not be called on an empty list. An argument
  // that holds something other than a name gives null, which counts as no. The pointer stays valid
  // over the co_await, since the coroutine owns its copy of the list.
  const auto* name = interfaces.size() == 1
                         ? std::get_if<dex_commands::InterfaceName>(&interfaces.front())
                         : nullptr;
  if (!name || !call.is_at_mac()) co_return false;
  co_return co_await is_off_for_now(name->name);
}

Task<Outcome<std::string>> start_packet_capture(request::StartPacketCapture request, Call call) {
  auto& wanted = request.value;
  // Has to run before the list of interfaces is moved into the message below. A no leads to a zero
  // whole_packets_for, a yes to one minute.
  const bool has_whole_packets = co_await is_for_portal(wanted.interfaces, call);
  auto started = co_await bus::ask(
      debugging::StartPacketCapture{
          .user = call.user(),
          .options = {.interfaces = std::move(wanted.interfaces),
                      .packet_size = wanted.packet_size,
                      .size_limit_mb = wanted.size_limit_mb,
                      .time_limit = wanted.time_limit,
                      .whole_packets_for =
                          has_whole_packets ? longest_portal_capture : async::Duration()}},
      bus::no_timeout);
  if (started) co_return platform::unresolve(*started);
  // An error without a failure has no text to show and is reported as Timeout. One that carries a
  // failure gives the client its text in a PcapFailure.
  if (!started.error().failure) co_return std::unexpected(IpcStatus::Timeout);
  co_return std::unexpected(vayl_ipc::PcapFailure{started.error().failure->to_text()});
}

Task<Outcome<std::string>> stop_packet_capture(request::StopPacketCapture, Call call) {
  auto stopped = CO_TRY(co_await ask_actor(debugging::StopPacketCapture{call.user()}));
  // The ask itself went well here, as CO_TRY has already passed on its errors. An empty answer
  // means that there was no capture to stop.
  if (!stopped) co_return std::unexpected(IpcStatus::PcapNotRunning);
  co_return platform::unresolve(*stopped);
}

Task<Outcome<vayl_ipc::FileWritten>> dump_privileged_information(request::DumpPrivilegedInformation,
                                                                 Call call) {
  auto archive = co_await privileged_collection::handle_daemon_info_collection(
      {.process = call.client.process_id, .user = {call.client.user_id}});
  // A failed collection is returned as a value, not as an error of the outcome, so that its text
  // reaches the client. The caller has to tell Failed from Saved.
  if (!archive) co_return vayl_ipc::Failed{archive.error().to_text()};
  co_return vayl_ipc::Saved{platform::unresolve(*archive)};
}

Task<Outcome<std::string>> round_trip_mtu(request::RoundTripMtu, Call) {
  co_return co_await connectivity_report::round_trip_mtu_report();
}

}  // namespace

void add_debugging_requests(Dispatcher& dispatcher) {
  using namespace request;
  // The lambda only makes the mutator. The end is worked out from the wall clock when the lambda
  // runs, so it counts from the request and not from the start of the daemon.
  dispatcher.on_change<SetEnableDnsLogs>(
      [](bool enabled) { return mutators::set_dns_log_until(end_of(enabled, longest_dns_log)); });
  dispatcher.on_change<SetQlog>([](vayl_ipc::QlogLoggingSetting setting) {
    // A setting other than Enabled switches the log off.
    bool enabled = setting == vayl_ipc::QlogLoggingSetting::Enabled;
    return mutators::set_qlog_log_until(end_of(enabled, longest_connection_log));
  });
  // This lambda is no coroutine: it builds the message before it returns the task, so a reference
  // to the call is enough. The same holds for the other lambdas here that read the call, whereas
  // the coroutines above take their Call by value, because they go on after their caller has
  // returned.
  dispatcher.on<FlushQlog>(
      [](auto, const Call&) { return order(connection_requests::FlushConnectionLog{}); });
  dispatcher.on<SetDynamicLogFilter>([](auto request, const Call& call) {
    return order(debugging::SetDynamicLogFilter{call.user(), std::move(request.value)});
  });
  dispatcher.on<StartPacketCapture>(start_packet_capture);
  dispatcher.on<StopPacketCapture>(stop_packet_capture);
  dispatcher.on<StartExtraLogging>(
      [](auto, const Call& call) { return order(debugging::StartExtraLogging{call.user()}); });
  dispatcher.on<StopExtraLogging>(
      [](auto, const Call& call) { return order(debugging::StopExtraLogging{call.user()}); });
  // Names no user, unlike the orders to start and stop. The two flags are passed by position, so
  // their order has to match the members of the message.
  dispatcher.on<ReconnectExtraLogging>([](auto request, const Call&) {
    return order(debugging::ReconnectExtraLogging{request.value.force, request.value.keep_state});
  });
  dispatcher.on<DumpPrivilegedInformation>(dump_privileged_information);
  dispatcher.on<RoundTripMtu>(round_trip_mtu);
}

}  // namespace actor_ipc
