#pragma once

#include <memory>
#include <optional>
#include <ranges>
#include <vector>

#include "corvel/connection.h"
#include "corvel/path.h"
#include "ring/queue.h"

namespace corvel {

// The paths of a connection, and what the application is told of them. A client has one; a server
// gets another when its peer's address changes. A path stays where it is until it is replaced.
class PathMap {
 public:
  PathMap(std::unique_ptr<Path> initial, std::size_t max_paths);

  auto all() const {
    return paths_ | std::views::transform([](const auto& path) -> Path& { return *path; });
  }
  std::size_t size() const { return paths_.size(); }

  // Each is null when there is none.
  template <class Predicate>
  Path* first_where(Predicate predicate) const {
    for (const auto& path : paths_) {
      if (predicate(*path)) return path.get();
    }
    return nullptr;
  }
  Path* active() const {
    return first_where([](const Path& path) { return path.is_active(); });
  }
  Path* find(const ip::SocketAddress& local, const ip::SocketAddress& peer) const {
    return first_where(
        [&](const Path& path) { return path.peer_addr == peer && path.local_addr == local; });
  }

  bool is_full() const { return paths_.size() >= max_paths_; }
  // Finds a path that may give way to a new one.
  Path* find_spare() const;
  // `spare` is needed when the map is full.
  Path& insert(std::unique_ptr<Path> path, const Path* spare);
  void set_active(Path& path);

  void on_response_received(const ChallengeData& data);
  void on_validation_timeout(Path& path, corvel_recovery::Instant now);

  void notify(PathEvent event);
  std::optional<PathEvent> pop_event();

 private:
  void notify(PathEvent::Kind kind, const Path& path) {
    notify({kind, path.local_addr, path.peer_addr});
  }

  std::vector<std::unique_ptr<Path>> paths_;
  std::size_t max_paths_;
  ring::Queue<PathEvent> events_;
};

}  // namespace corvel
