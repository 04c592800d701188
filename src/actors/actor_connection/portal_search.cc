/*
 * Runs one task that checks the network for a portal and holds the firewall lock for the login
 * while the portal is there and the time lasts. follow() hands each situation to the task through
 * a watch channel and spawns the task only if none runs, so repeated calls are cheap. Within the
 * task the lock, the time of the first sighting and the pauses belong to one network, and a move
 * to another resets them.
 */
#include "actor_connection/portal_search.h"

#include "async/select.h"
#include "backoff/backoff.h"
#include "captive_retry/portal_reminder.h"
#include "events/log.h"
#include "network_info/same_network.h"
#include "settings/global_configuration.h"

namespace actor_connection {

using async::Task;
using firewall::CaptiveLock;
using namespace std::chrono_literals;

namespace {

constexpr auto between_checks_of_a_portal = 5s;
constexpr backoff::Exponential between_checks{.min_delay = 5s, .max_delay = 1min};

// The organisation limits for how long the firewall may be open, from the first sight of the portal
// on.
bool may_log_in(const Situation& situation, async::Instant first_seen) {
  const auto& settings = *situation.settings;
  return !portal_login_until(settings.organization.has_value(), settings, first_seen).expired();
}

Task<> search(std::shared_ptr<ConnectionHost> host, async::WatchReceiver<Situation> situations,
              firewall::FirewallCommander firewall) {
  captive_retry::PortalReminder reminder;
  std::optional<CaptiveLock> lock;
  std::optional<async::Instant> first_seen;
  backoff::Delays pauses(between_checks);
  while (true) {
    const auto network = situations.value().network;
    const auto has_moved = [&network](const Situation& now) {
      return now.network != network && !is_same_network(now.network, network);
    };
    if (!lock) lock = co_await CaptiveLock::allow_captive_detection(firewall);
    const auto verdict = (co_await host->check_connectivity(network)).verdict;
    const bool is_behind_portal = verdict && is_portal(*verdict);
    // Kept when a later check finds no portal, so one that comes and goes in the same network gets
    // no second period.
    if (is_behind_portal && !first_seen) first_seen = async::now();

    // The situation is read again because it may have changed during the check, whose verdict
    // holds only for `network`.
    if (has_moved(situations.value())) {
      lock.reset();  // the next network may have no portal
    } else if (is_behind_portal && may_log_in(situations.value(), *first_seen)) {
      if (lock && !lock->is_login())
        lock = co_await CaptiveLock::transition_to_captive_login(*std::exchange(lock, {}));
      // Comes after the firewall is open, or the user would be sent to a page out of reach.
      reminder.announce((**verdict)->trigger_url);
      pauses = backoff::Delays(between_checks);
    } else {
      lock.reset();
      reminder.stop();
    }
    const async::Duration pause = lock ? between_checks_of_a_portal : *pauses.next();
    // The timeout ends without a value when the pause is over and the network is the same; then
    // the next check follows.
    if (!co_await async::timeout(pause, situations.wait_for(has_moved))) continue;
    lock.reset();
    reminder.stop();
    first_seen.reset();
    pauses = backoff::Delays(between_checks);
  }
}

}  // namespace

void PortalSearch::follow(const Situation& situation) {
  const bool is_needed = situation.registration.is_loading() && wants_base_firewall(situation) &&
                         situation.has_network();
  if (!is_needed) return end();
  // Sent before the spawn, so that a new search starts from this situation and not from the empty
  // one.
  situation_.send(situation);
  if (!task_)
    task_ = async::spawn("portal search", search(host_, situation_.subscribe(), firewall_));
}

}  // namespace actor_connection
