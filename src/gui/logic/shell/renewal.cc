#include "shell/renewal.h"

#include "events/log.h"

namespace shell {

namespace {

// If the daemon of a new version does not start, the installation brings back the version before
// within some seconds.
constexpr auto pause = std::chrono::seconds(10);
constexpr auto longest_errand = std::chrono::hours(1);
// The user shall see how something has ended.
constexpr int least_quiet_looks = 2;

}  // namespace

Renewal::Renewal(const ipc_manager::IpcManager& manager, App app)
    : manager_(manager),
      app_(std::move(app)),
      own_version_(app_.installed_version()),
      connections_(manager.problem().follow_changes([this](const auto&) { on_connection(); })) {}

// Called whenever the app has connected to the daemon, as it must after each update.
void Renewal::on_connection() {
  if (manager_.problem().value() || !is_replaced() || (waiting_ && !waiting_.ended())) return;
  LOG_INFO("Another version of the app is installed; starting anew when nobody uses this one");
  waiting_ = async::spawn_local("renewal", relaunch_when_unused());
}

bool Renewal::is_replaced() const {
  const auto installed = app_.installed_version();
  return installed && installed != own_version_;
}

async::Task<> Renewal::relaunch_when_unused() {
  busy_since_ = async::now();
  for (int quiet_looks = 0; quiet_looks < least_quiet_looks;) {
    co_await async::sleep(pause);
    if (!is_replaced()) co_return;
    quiet_looks = may_relaunch() ? quiet_looks + 1 : 0;
  }
  app_.relaunch();
}

bool Renewal::may_relaunch() {
  const bool is_busy = app_.is_busy();
  if (!is_busy) busy_since_ = async::now();
  const bool is_waited_for = is_busy && async::now() - busy_since_ < longest_errand;
  return !manager_.problem().value() && !app_.is_in_use() && !is_waited_for;
}

}  // namespace shell
