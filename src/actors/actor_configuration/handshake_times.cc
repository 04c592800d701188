/*
 * Carries the time of the last WireGuard handshake across restarts in a small JSON file. load()
 * reads it before the first tunnel and moves the key's next handshakes past it; look() then runs
 * each minute, keeps the key's time up with the clock, stores it now and then and has the key
 * rotated when its times are far ahead. The pauses between looks and writes are also the margin
 * that load() adds, so these constants belong together.
 */
#include "actor_configuration/handshake_times.h"

#include "actor_configuration/key_rotation.h"
#include "events/log.h"
#include "fs/async.h"
#include "paths/paths.h"
#include "record/describe.h"
#include "wireguard_tun/last_handshake.h"

namespace actor_configuration {

using namespace std::chrono_literals;
using wireguard_tun::last_handshake;
using wireguard_tun::shake_hands_after;

struct StoredTime {
  registration::TunnelClientPublicKey key;
  timing::DateTime time;
  RECORD(StoredTime);
};

DESCRIBE_RECORD(StoredTime) {
  record.field("key", key);
  record.field("time", time);
}

namespace {

constexpr auto between_looks = 1min;
constexpr auto between_writes = 5min;
constexpr auto far_ahead = 5min;
constexpr auto between_rotations = 1h;
constexpr std::chrono::years most_ahead{100};  // a later time is a damaged file's, not a clock's

}  // namespace

// The last handshakes may have come after the last write. That counts only when the clock has been
// set back since then.
Task<> HandshakeTimes::load() {
  auto text = co_await fs::async_::read_to_string_nofollow(paths::handshake_times_path());
  auto stored = record::from_json<StoredTime>(text.value_or(""));
  const auto now = async::wall_now();
  // A time that the clock has already passed needs no help, as new handshakes are later anyway.
  if (!stored || stored->time.time() <= now || stored->time.time() > now + most_ahead) co_return;
  LOG_WARN("The clock has been set back since the last WireGuard handshake")
      .with("last_handshake", stored->time);
  // The file may lag behind by one pause between writes and one between looks. With 12:00 stored,
  // the last handshake may have been at 12:06, so the next must be later than that.
  shake_hands_after(stored->key, stored->time.time() + between_writes + between_looks);
}

Task<> HandshakeTimes::store() {
  auto active = state_.any_registration();
  auto latest = active ? last_handshake(active->secrets.public_key) : std::nullopt;
  if (!latest) co_return;
  stored_key_ = active->secrets.public_key;
  stored_time_ = *latest;
  auto text = record::to_json(StoredTime{stored_key_, stored_time_});
  if (auto written = co_await fs::async_::atomic_write(paths::handshake_times_path(), text);
      !written)
    LOG_WARN("Failed to store the time of the last handshake").with("err", written.error());
}

Task<> HandshakeTimes::look() {
  // Planned before the early returns below; otherwise the event would stay due and the run loop
  // would come back at once.
  next_look_ = async::after(between_looks);
  auto active = state_.any_registration();
  if (!active) co_return;
  const auto& key = active->secrets.public_key;
  const auto now = async::wall_now();
  // Raises the key's time to the clock's, so that `*latest - now` below tells how far the
  // handshakes are ahead.
  shake_hands_after(key, now);
  const auto latest = last_handshake(key);
  if (!latest) co_return;  // a key for MASQUE
  // A new key is written at once, because the stored time says nothing about it.
  if (key != stored_key_ || *latest >= stored_time_ + between_writes) co_await store();

  // Ten minutes ahead calls for a new key, while three are left for the clock to catch up with.
  // During a freeze `next_rotation_` stays as it is, so a look soon after the thaw can still
  // rotate.
  if (*latest - now <= far_ahead || state_.is_frozen || async::now() < next_rotation_) co_return;
  LOG_INFO("Rotating the tunnel's key, whose handshakes are ahead of the clock")
      .with("last_handshake", timing::DateTime(*latest));
  // Set before the rotation begins, so that one that fails is not repeated each minute.
  next_rotation_ = async::after(between_rotations);
  co_await rotation_.spawn(*active);
}

}  // namespace actor_configuration
