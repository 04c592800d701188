/*
 * Holds the paths of a connection, decides which may be replaced and which is active, and queues
 * events about them for the application. Challenge answers and validation timeouts come in here,
 * are passed to the path's own validation, and become events when they change its standing. A
 * path's id is its index in paths_, which insert relies on to find the slot of a spare.
 */
#include "corvel/path_map.h"

namespace corvel {
namespace {

// An application need not take them.
constexpr std::size_t max_events = 64;
// The smallest packet with a challenge.
constexpr std::size_t min_probing_size = 25;

}  // namespace

PathMap::PathMap(std::unique_ptr<Path> initial, std::size_t max_paths) : max_paths_(max_paths) {
  initial->active = true;
  paths_.push_back(std::move(initial));
}

// Prefers a path without a destination connection ID, then one that has failed, or an inactive one
// if the active path is validated.
Path* PathMap::find_spare() const {
  if (Path* unused = first_where([](const Path& path) { return !path.dcid_seq; })) return unused;
  // The peer has left it, or has never been there. The way back stays open until it has settled.
  const Path* in_use = active();
  const bool has_settled = in_use && in_use->validation.is_validated();
  return first_where([&](const Path& path) {
    return path.validation.has_failed() || (has_settled && !path.active);
  });
}

Path& PathMap::insert(std::unique_ptr<Path> path, const Path* spare) {
  // Must come before the slot is assigned: that destroys the spare, and its addresses are needed
  // for the event.
  if (spare) notify(PathEvent::PathClosed, *spare);
  notify(PathEvent::NewPathSeen, *path);
  path->id = spare ? spare->id : paths_.size();
  auto& slot = spare ? paths_[spare->id] : paths_.emplace_back();
  slot = std::move(path);
  return *slot;
}

void PathMap::set_active(Path& path) {
  for (Path& other : all()) other.active = &other == &path;
  if (path.validation.is_validated()) return notify(PathEvent::PeerAddressMigrated, path);
  // The migration is announced when validation succeeds, provided the path is still active then.
  path.migration_pending = true;
  if (path.validation.state() <= PathValidationState::Untested) path.validation.request();
}

void PathMap::on_response_received(const ChallengeData& data) {
  // An answer is matched against the challenges of all paths, whichever path it arrived on.
  for (Path& path : all()) {
    const bool was_validated = path.validation.is_validated();
    if (!path.validation.on_response(data)) continue;
    // Even an answer that leaves the size unproven shows that the peer is at this address, which
    // lifts the amplification limit.
    path.peer_address_verified = true;
    if (was_validated || !path.validation.is_validated()) return;
    notify(PathEvent::ValidationSucceeded, path);
    if (std::exchange(path.migration_pending, false) && path.active) {
      notify(PathEvent::PeerAddressMigrated, path);
    }
    return;
  }
}

void PathMap::on_validation_timeout(Path& path, corvel_recovery::Instant now) {
  path.validation.on_timeout(path.allowed(min_probing_size) == min_probing_size,
                             now + path.recovery.pto());
  if (!path.validation.has_failed()) return;
  path.active = false;
  notify(PathEvent::ValidationFailed, path);
}

void PathMap::notify(PathEvent event) {
  // When 64 events wait, the oldest makes way for the new one.
  if (events_.size() == max_events) events_.pop_front();
  events_.push_back(event);
}

std::optional<PathEvent> PathMap::pop_event() {
  if (events_.empty()) return std::nullopt;
  return events_.pop_front();
}

}  // namespace corvel
