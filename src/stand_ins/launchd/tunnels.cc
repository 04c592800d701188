/*
 * Runs the tunnels' extensions, one at a time, as the stored system state asks. run_tunnels() lets
 * choose_tunnel() pick a configuration, starts its extension as a Launch and stays in
 * Launch::run() until that is over; then it marks the tunnel as disconnected and chooses again.
 * Other programs take part by changing the stored state, and a file watcher tells of that. Within
 * a launch, requests go to the extension and reports come back over a socket pair, and stop()
 * begins an orderly end with a time limit.
 */
#include "launchd/tunnels.h"

#include <sys/socket.h>
#include <unistd.h>

#include <csignal>

#include "async/child.h"
#include "async/select.h"
#include "async/time.h"
#include "error/try.h"
#include "fs/file_watcher.h"
#include "network_extension/provider_host.h"
#include "network_extension/system_state.h"
#include "network_extension/virtual_interface.h"
#include "platform/code_signature.h"
#include "platform/spawn.h"
#include "platform/system_log.h"

namespace launchd {

namespace {

using namespace std::chrono_literals;
using namespace network_extension;
using async::on;
using async::Task;

constexpr platform::SystemLog system_log{"launchd", "tunnels"};
constexpr auto longest_stop = 20s;
// After an extension has ended. A start that somebody asks for does not wait.
constexpr auto pause_of_on_demand = 2s;

// Changes the stored state. Waiting for the files holds up nothing else in this program.
void change(const std::function<void(SystemState&)>& how) {
  // A change that fails is logged and otherwise given up; the callers carry on.
  auto changed =
      change_state([&](SystemState& state) -> Result<> { return how(state), Result<>(); });
  if (!changed) system_log.error(changed.error().description);
}

std::string version_of(const std::string& identifier) {
  auto copies = extension_properties(identifier);
  // Empty when nothing is installed, so an extension removed during its run no longer matches the
  // version noted at its launch.
  return copies && !copies->empty() ? copies->front().bundle_version : "";
}

// With from given, the status moves only if it is still that one: a late report of a start does
// not turn a tunnel that is disconnecting into a connected one. A tunnel that has been removed is
// passed over.
void move_status(std::uint64_t id, std::optional<VpnStatus> from, VpnStatus to) {
  change([=](SystemState& state) {
    auto* tunnel = state.find(id);
    if (tunnel && (!from || tunnel->status == from)) tunnel->status = to;
  });
}

// While no extension runs: takes the first tunnel that shall, and puts the others down.
std::optional<VpnConfiguration> choose_tunnel(bool on_demand_too) {
  std::optional<VpnConfiguration> chosen;
  change([&](SystemState& state) {
    for (auto& [configuration, status, is_managed] : state.tunnels) {
      // The order in the list decides, not the kind of wish. If the first tunnel is down but armed
      // and the second is connecting, the first is taken and the second put down; during the pause
      // only the second is wanted, and it is taken.
      bool is_wanted = status == VpnStatus::connecting ||
                       (on_demand_too && is_down(status) && is_armed_to_connect(configuration));
      bool runs = is_wanted && !chosen && state.can_run(configuration);
      // Also clears what an earlier run has left behind, such as a tunnel still marked as
      // connected.
      status = runs ? VpnStatus::connecting : VpnStatus::disconnected;
      if (runs) chosen = configuration;
    }
  });
  return chosen;
}

// One run of an extension. Dropping it ends the process.
class Launch {
 public:
  static error::Result<Launch> start(const VpnConfiguration& configuration) {
    const std::string& identifier = *configuration.provider_bundle_identifier;
    std::string program = extension_program(identifier);
    // Checked before the program is started, so one with a signature that does not hold never
    // runs.
    TRY(platform::check_file(program, {.identifier = identifier}), "the signature does not hold");
    int ends[2];
    // This socket type keeps the bounds of messages, so one recv() yields one report.
    // Close-on-exec keeps the ends from leaking into other programs; the extension gets its end as
    // standard input.
    if (::socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends) != 0)
      return platform::last_error();
    // Owned from here on, so the early returns below close both. Our copy of the other end goes
    // when this function returns, and the line then ends with the extension.
    platform::Descriptor ours(ends[0]), theirs(ends[1]);
    int process =
        TRY(platform::spawn({.program = program, .input = theirs.get(), .error = STDERR_FILENO}));
    Launch launch(configuration.id, TRY(async::Child::adopt(process)), std::move(ours));
    launch.version_ = version_of(identifier);
    system_log.info("launched " + identifier + " as process " + std::to_string(process));
    launch.request(
        {.kind = ProviderRequest::start, .enforces_routes = configuration.enforce_routes});
    return launch;
  }

  Task<> run(fs::FileWatcher* changes) {
    while (!is_over_) {
      // Looked at before the first wait too, so a change made during the launch is not missed, and
      // again after each event.
      on_state_changed();
      co_await async::select(
          on(next_report(), [this](auto size) { on_report(size.value_or(0) > 0); }),
          on(process_.wait(), [this](auto) { is_over_ = true; }),
          on(async::sleep_until(stop_deadline_), [this] { is_over_ = true; }),
          on(changes->next_event(), [] {}));
    }
    // Needed when the time limit has run out or the line has closed while the process lives on.
    // Waiting for it makes sure that it is gone before run_tunnels() clears the leftovers.
    std::ignore = process_.signal(SIGKILL);
    std::ignore = co_await process_.wait();
  }

 private:
  Launch(std::uint64_t id, async::Child process, platform::Descriptor line)
      : id_(id), process_(std::move(process)), line_(std::move(line)) {}

  Task<platform::Result<ssize_t>> next_report() {
    co_return co_await line_.io(async::Direction::read, [this] {
      return ::recv(line_.get(), &report_, sizeof report_, 0);
    });
  }

  void request(ProviderRequest request) {
    ::send(line_.get(), &request, sizeof request, MSG_NOSIGNAL);
  }

  void on_report(bool has_come) {
    // Without a new message report_ still holds the previous one, so has_come is asked first. An
    // error and a closed line both count as the end.
    if (!has_come || report_ == ProviderReport::stopped) {
      is_over_ = true;
    } else if (report_ == ProviderReport::started) {
      move_status(id_, VpnStatus::connecting, VpnStatus::connected);
    } else {
      // The extension is asked to stop here as well, and the loop goes on until it says that it
      // has stopped, ends, or runs out of time.
      stop(report_ == ProviderReport::cancelled ? ProviderRequest::none
                                                : ProviderRequest::provider_failed);
    }
  }

  void on_state_changed() {
    // A state that cannot be read is treated like one from which the tunnel was removed.
    auto state = read_state();
    auto* tunnel = state ? state->find(id_) : nullptr;
    if (!tunnel) return stop(ProviderRequest::configuration_removed);
    const VpnConfiguration& configuration = tunnel->configuration;
    if (!state->can_run(configuration)) return stop(ProviderRequest::provider_disabled);
    if (version_of(*configuration.provider_bundle_identifier) != version_)
      return stop(ProviderRequest::app_update);
    // stop() sets this status too, so this line is reached again on later rounds; stop() then does
    // nothing.
    if (tunnel->status == VpnStatus::disconnecting) stop(ProviderRequest::user_initiated);
  }

  void stop(ProviderRequest::StopReason reason) {
    // The first reason stands, and later calls neither repeat the request nor extend the 20
    // seconds.
    if (stop_deadline_ != async::never) return;
    stop_deadline_ = async::after(longest_stop);
    move_status(id_, std::nullopt, VpnStatus::disconnecting);
    request({.kind = ProviderRequest::stop, .reason = reason});
  }

  std::uint64_t id_;
  std::string version_;  // of the extension that runs
  async::Child process_;
  async::Descriptor line_;
  ProviderReport report_ = {};
  async::Instant stop_deadline_ = async::never;
  bool is_over_ = false;
};

}  // namespace

Task<error::Error> run_tunnels() {
  change([](SystemState&) {});  // makes the folder
  VirtualInterface::clear_leftovers();
  // Watching begins before the state is first read, so a change in between still wakes the loop.
  auto changes = fs::FileWatcher::start(change_marker());
  if (!changes) co_return changes.error();
  async::Instant paused_until = async::now();
  while (true) {
    const bool is_paused = async::now() < paused_until;
    auto configuration = choose_tunnel(!is_paused);
    if (!configuration) {
      // A change ends the wait early even during the pause, so a start that somebody asks for is
      // seen at once. The end of the pause only matters to tunnels on demand.
      std::ignore = co_await async::timeout_at(is_paused ? paused_until : async::never,
                                               changes->next_event());
      continue;
    }
    if (auto launch = Launch::start(*configuration)) {
      co_await launch->run(&*changes);
      VirtualInterface::clear_leftovers();
    } else {
      system_log.error("failed to launch the extension: " + launch.error().to_text());
    }
    // Done after a failed launch as well: a tunnel left as connecting would look like a fresh wish
    // and be launched again without a pause.
    move_status(configuration->id, std::nullopt, VpnStatus::disconnected);
    paused_until = async::after(pause_of_on_demand);
  }
}

}  // namespace launchd
