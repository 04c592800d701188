#include "glissade/initiation_times.h"

#include <map>
#include <mutex>

#include "async/time.h"

namespace glissade {

namespace {

std::mutex mutex;
std::map<PublicKey, timing::WallTime> latest;  // an entry for each key that the process has used

}  // namespace

timing::WallTime next_initiation(const PublicKey& ours) {
  std::lock_guard lock(mutex);
  auto& last = latest[ours];
  return last = std::max(async::wall_now(), last + std::chrono::nanoseconds(1));
}

std::optional<timing::WallTime> latest_initiation(const PublicKey& ours) {
  std::lock_guard lock(mutex);
  auto found = latest.find(ours);
  return found == latest.end() ? std::nullopt : std::optional(found->second);
}

void initiate_after(const PublicKey& ours, timing::WallTime time) {
  std::lock_guard lock(mutex);
  auto& last = latest[ours];
  last = std::max(last, time);
}

}  // namespace glissade
