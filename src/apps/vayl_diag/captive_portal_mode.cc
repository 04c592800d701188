#include "vayl_diag/captive_portal_mode.h"

#include "async/join.h"
#include "error/try.h"
#include "events/log.h"
#include "events/span.h"
#include "settings/global_configuration.h"
#include "settings/queries.h"
#include "timing/duration.h"
#include "vayl_diag/daemon_answers.h"
#include "vayl_diag/interruptible.h"
#include "vayl_diag/progress_bar.h"
#include "vayl_diag/wifi_choice.h"

namespace vayl_diag {
namespace {

using namespace std::chrono_literals;
using async::Task;
using vayl_ipc::InterfaceState;
namespace request = vayl_ipc::request;

constexpr async::Duration interface_limit = 30s;
constexpr async::Duration after_capture = 10s;   // in which the daemon ends it
constexpr async::Duration time_to_return = 30s;  // for a daemon that has died

Task<> sleep_with_progress_bar(terminal::Console console, async::Duration duration) {
  constexpr int steps = 100;
  const auto step = std::chrono::floor<std::chrono::milliseconds>(duration / steps);
  ProgressBar bar(console, steps);
  for (int done = 1; done <= steps; ++done) {
    bar.advance_to(done);
    co_await async::sleep(step);
  }
}

// The tool that captures counts whole minutes, and would end up to a minute early. The collection
// that follows ends what still runs.
async::Duration in_whole_minutes(async::Duration limit) {
  if (limit > async::Duration::max() - 1min) return limit;
  return std::chrono::ceil<std::chrono::minutes>(limit);
}

class Capture {
 public:
  Capture(Dialogue& dialogue, const terminal::Console& console, CaptivePortal options,
          Daemon daemon, const settings::GlobalConfiguration& before)
      : dialogue_(dialogue),
        daemon_(std::move(daemon)),
        console_(console),
        options_(options),
        was_on_(settings::is_switched_on(before)),
        qlog_was_on_(before.qlog_log_until.enabled()) {}

  Task<error::Result<>> run() {
    SPAN_INFO(span, "captive_portal_debugging_inner");
    std::ignore = co_await daemon_->send(request::StopPacketCapture{});
    auto [interface, ssid] = CO_TRY(co_await choose());
    CO_TRY(co_await confirm(interface, ssid));

    // Noted first: the daemon may do it although its answer never comes.
    turned_off_ = interface;
    CO_TRY(co_await set_state(interface, InterfaceState::Down), "Failed to disable WiFi interface");
    CO_TRY(co_await daemon_->send(request::SetAlwaysOn{true}),
           "Failed to ensure VAYL is trying to connect");
    if (!qlog_was_on_ &&
        !co_await daemon_->send(request::SetQlog{vayl_ipc::QlogLoggingSetting::Enabled}))
      LOG_WARN("Failed to enable QLogs. Debugging information degraded");
    const async::Duration time_limit =
        timing::duration_of<std::chrono::seconds>(options_.time_limit_sec);
    is_capturing_ = true;
    CO_TRY(co_await daemon_->send(
               request::StartPacketCapture{{.interfaces = {dex_commands::InterfaceName{interface}},
                                            .packet_size = options_.packet_size,
                                            .time_limit = in_whole_minutes(time_limit),
                                            .size_limit_mb = options_.size_limit_mb}}),
           "Failed to start packet capture");
    CO_TRY(co_await set_state(interface, InterfaceState::Up), "Failed to enable WiFi interface");
    turned_off_.reset();

    LOG_INFO("Capturing network data. Progress shown below");
    co_await sleep_with_progress_bar(console_, time_limit > async::Duration::max() - after_capture
                                                   ? time_limit
                                                   : time_limit + after_capture);
    is_capturing_ = false;
    co_return {};
  }

  // Whatever cannot be restored is told with the way to do it by hand.
  Task<> restore() {
    daemon_.emplace(co_await Daemon::connect());
    restored_until_ = async::after(time_to_return);
    if (!qlog_was_on_ && !co_await order(request::SetQlog{}))
      LOG_ERROR(
          "Failed to disable debug captures. Please run the following to restore your state.\n\n"
          "vayl-cli debug qlog disable");
    if (!was_on_ && !co_await order(request::SetAlwaysOn{false}))
      LOG_ERROR(
          "Failed to restore VAYL to original state. Please run the following to restore your "
          "state.\n\nvayl-cli disconnect");
    if (turned_off_ &&
        !co_await order(request::SetInterfaceState{{*turned_off_, InterfaceState::Up}}))
      LOG_ERROR(
          "Failed to restore interface state for {}. Please turn Wi-Fi on again in the system's "
          "settings",
          *turned_off_);
    if (is_capturing_)
      std::ignore = co_await daemon_->send(request::StopPacketCapture{}, interface_limit);
  }

 private:
  Task<error::Result<WifiInterface>> choose() {
    auto found = CO_TRY(co_await find_wifi_interfaces(), "Failed to find any Wifi interfaces");
    co_return co_await choose_wifi_interface(&dialogue_, std::move(found));
  }

  Task<error::Result<>> confirm(std::string interface, std::string ssid) {
    if (options_.accept_current_ssid) co_return {};
    const bool is_right = CO_TRY(
        co_await dialogue_.confirm(
            ssid.empty() ? "You're currently connected via interface '" + interface +
                               "' (no SSID detected). Is this interface connected to the network "
                               "causing issues?"
                         : "You're currently connected to '" + ssid +
                               "'. Is this the network causing issues?"),
        "Should be able to display confirmation prompt");
    if (!is_right)
      co_return std::unexpected("Please connect to network causing issues and re-run this command");
    co_return {};
  }

  Task<vayl_ipc::IpcResult<>> set_state(std::string interface, InterfaceState state) {
    return daemon_->send(request::SetInterfaceState{{std::move(interface), state}},
                         interface_limit);
  }

  // Tries again while a daemon that has died may still come back.
  template <class Request>
  Task<bool> order(Request what) {
    while (!co_await daemon_->send(what, interface_limit)) {
      if (async::now() >= restored_until_) co_return false;
      co_await async::sleep(1s);
      daemon_.emplace(co_await Daemon::connect());
    }
    co_return true;
  }

  Dialogue& dialogue_;
  std::optional<Daemon> daemon_;
  const terminal::Console& console_;
  const CaptivePortal options_;
  const bool was_on_;
  const bool qlog_was_on_;
  std::optional<std::string> turned_off_;  // the interface, until it is on again
  bool is_capturing_ = false;
  async::Instant restored_until_;
};

}  // namespace

Task<error::Result<>> captive_portal_debugging(Dialogue* dialogue, terminal::Console console,
                                               CaptivePortal options) {
  SPAN_INFO(span, "captive_portal_debugging");
  Daemon daemon = co_await Daemon::connect();
  if (!daemon.client()) co_return std::unexpected("IPC failed. Is the daemon running?");
  auto before = CO_TRY(co_await daemon.send(request::GetAppSettings{}),
                       "Failed to determine if VAYL is currently enabled");

  Capture capture(*dialogue, console, options, std::move(daemon), *before);
  // Pressed again, Ctrl+C waits until everything is as it was.
  async::Signals held = interruptions();
  auto result = co_await interruptible(capture.run());
  co_await capture.restore();
  if (result && co_await async::poll_once(held.next())) co_return std::unexpected("interrupted");
  co_return result;
}

}  // namespace vayl_diag
