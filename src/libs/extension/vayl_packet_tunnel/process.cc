/*
 * Provides what the whole process shares: logging, crash recording, the engine's thread and the
 * search for the tunnel's descriptor. Log events pass a filter, are flattened into one line of
 * text and go to the system log. The logger and the thread are created on first use through
 * function-local statics, so concurrent first calls are serialised and nothing is torn down at
 * exit.
 */
#include "vayl_packet_tunnel/process.h"

#include <fcntl.h>
#include <sys/resource.h>

#include <algorithm>

#include "events/log.h"
#include "logger/filter.h"
#include "panic_logger/panic_logger.h"
#include "platform/system_log.h"
#include "product/packet_tunnel.h"
#include "text/enum_table.h"
#include "tun_device/interface_of.h"

namespace vayl_packet_tunnel {

namespace {

class SystemLogBridge final : public events::Subscriber {
  events::Interest interest(const events::CallSite& site) override {
    return filter_.interest(site);
  }
  bool wants(const events::CallSite& site, const events::OpenSpan* span) override {
    return filter_.wants(site, span);
  }

  // Produces "[target] message name=value ...", with the fields in the order they come.
  void on_event(const events::Event& event) override {
    std::string text = "[" + std::string(event.site.target()) + "] " + std::string(event.message);
    for (const auto& [name, value] : event.fields)
      text += " " + std::string(name) + "=" + value.to_text();
    // A NUL would cut the line short for any reader that takes it as a C string. The replacement
    // contains none, so searching again from the same position terminates.
    for (auto at = text.find('\0'); at != std::string::npos; at = text.find('\0', at))
      text.replace(at, 1, "(null)");

    using enum platform::SystemLog::Level;
    // Ordered by source level, starting at trace. The names are shifted by one: a warning is
    // written as error, and an error as fault.
    constexpr text::EnumTable<events::Level, platform::SystemLog::Level> from_trace_to_error{
        {debug, info, notice, error, fault}};
    log_.write(from_trace_to_error[event.site.level], text);
  }

  const logger::Filter filter_ = logger::noisy_target_filter(events::Level::debug);
  const platform::SystemLog log_{product::packet_tunnel_identifier, "EngineBridge"};
};

async::Runtime* build_runtime() {
  try {
    return new async::Runtime({.threads = 1});
  } catch (const std::exception& failure) {
    LOG_ERROR("Failed to build the engine's runtime").with("error", failure.what());
    return nullptr;
  }
}

// The limit is one more than the highest number, so 256 gives 255. Clamping keeps the scan finite:
// an unlimited setting gives 65535, and a limit of 0 gives 0.
int highest_descriptor() {
  constexpr int fallback = 1024;
  rlimit limit = {};
  if (::getrlimit(RLIMIT_NOFILE, &limit) == 0)
    return static_cast<int>(std::clamp<rlim_t>(limit.rlim_cur, 1, 65536) - 1);
  LOG_WARN("getrlimit failed while sizing the utun fd scan")
      .with("error", platform::last_error().error())
      .with("fallback", fallback);
  return fallback;
}

}  // namespace

void initialize_process() {
  [[maybe_unused]] static const auto* const crash_reporter = [] {
    // Installed before the crash reporter, so that anything logged while that is set up has
    // somewhere to go.
    events::install_first(std::make_shared<SystemLogBridge>());
    return new panic_logger::CrashReporterGuard(panic_logger::install_for_packet_tunnel());
  }();
}

std::optional<async::Spawner> engine_thread() {
  // A failure is remembered too: the null pointer stays, and later calls return empty without
  // another try.
  static async::Runtime* const runtime = build_runtime();
  if (!runtime) return std::nullopt;
  return runtime->spawner();
}

// Scans upwards from 0 and returns the first match. The provider's own descriptor stays open and
// untouched, as the caller gets a duplicate to own.
std::optional<platform::Descriptor> find_utun_fd(std::string_view interface) {
  int highest = highest_descriptor();
  for (int candidate = 0; candidate <= highest; ++candidate) {
    if (tun_device::interface_of(candidate) != interface) continue;
    // The descriptor may have been closed since, and its number may be another file's now.
    platform::Descriptor copy(::fcntl(candidate, F_DUPFD_CLOEXEC, 0));
    auto found = tun_device::interface_of(copy.get());
    if (found != interface) continue;
    LOG_INFO("Duplicated the provider's utun control socket")
        .with("requested", interface)
        .with("found", *found);
    return copy;
  }
  LOG_WARN("No utun control socket matched the provider's interface")
      .with("interface", interface)
      .with("max_fd", highest);
  return std::nullopt;
}

}  // namespace vayl_packet_tunnel
