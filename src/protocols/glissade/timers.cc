// When the engine acts by itself (section 6 of the whitepaper).
//
//   since                              after    and if                            it
//   a session was made                 120 s    we began it and have sent data    shakes hands anew
//                                      165 s    we began it and received data     shakes hands anew
//                                      180 s                                      drops the session
//                                      540 s    none followed                     expires
//   a handshake began                   90 s    it has no answer                  expires
//   an initiation was sent               5 s    it has no answer                  sends another
//   the peer was heard                  15 s    we have sent data since           shakes hands anew
//   we sent                             10 s    we have received data since       sends a keepalive
//   the last persistent keepalive       as set                                    sends a keepalive

#include <utility>

#include "async/time.h"
#include "events/log.h"
#include "glissade/peer_engine.h"

namespace glissade {

namespace {

using namespace std::chrono_literals;

constexpr const char* timers = "glissade::noise::timers";

constexpr auto rekey_after_time = 120s;
constexpr auto reject_after_time = 180s;
constexpr auto rekey_attempt_time = 90s;
constexpr auto rekey_timeout = 5s;
constexpr auto keepalive_timeout = 10s;
constexpr auto cookie_lifetime = 120s;

}  // namespace

void PeerEngine::Timers::on_packet_sent() {
  last_packet_sent = now;
  handshake_wanted = true;
  keepalive_wanted = false;
}

void PeerEngine::Timers::on_packet_received() {
  last_packet_received = now;
  keepalive_wanted = true;
  handshake_wanted = false;
}

void PeerEngine::clear_timers() {
  Mark now = async::continuous_now() - started_at_;
  timers_ = {now, now, now, now, now, now, now, now, now};
}

EngineOutcome PeerEngine::update_timers(WritableBytes out) {
  Instant clock = async::continuous_now();
  rate_limiter_.reset_count(clock);
  Mark now = timers_.now = clock - started_at_;
  update_session_timers();
  if (handshake_.is_expired()) return {EngineOutcome::Failed, {}};
  if (now - timers_.cookie_received >= cookie_lifetime) handshake_.clear_cookie();

  if (now - timers_.session_established >= 3 * reject_after_time) {
    LOG_ERROR_TO(timers, "CONNECTION_EXPIRED(REJECT_AFTER_TIME * 3)");
    return expire();
  }
  if (auto sent = handshake_.awaiting_response_since()) {
    if (now - timers_.handshake_started >= rekey_attempt_time) {
      LOG_ERROR_TO(timers, "CONNECTION_EXPIRED(REKEY_ATTEMPT_TIME)");
      return expire();
    }
    if (clock - *sent < rekey_timeout) return {};
    LOG_WARN_TO(timers, "HANDSHAKE(REKEY_TIMEOUT)");
    return format_handshake_initiation(out, true);
  }
  if (needs_handshake()) return format_handshake_initiation(out, true);
  if (needs_keepalive()) return encapsulate({}, out);
  return {};
}

void PeerEngine::update_session_timers() {
  for (auto& [session, established] : slots_) {
    if (!session || timers_.now - established <= reject_after_time) continue;
    std::uint32_t index = session->receiving_index();
    LOG_DEBUG_TO(timers, "SESSION_EXPIRED(REJECT_AFTER_TIME)")
        .with("session", index)
        .with("index", index >> 8);
    session.reset();
  }
}

EngineOutcome PeerEngine::expire() {
  handshake_.set_expired();
  for (Slot& slot : slots_) slot.session.reset();
  clear_timers();
  return {EngineOutcome::Failed, {}};
}

bool PeerEngine::needs_handshake() {
  Timers& t = timers_;
  Mark age = t.now - t.session_established;
  bool is_needed = false;
  if (we_initiated_ && t.session_established < t.last_data_sent && age >= rekey_after_time) {
    LOG_DEBUG_TO(timers, "HANDSHAKE(REKEY_AFTER_TIME (on send))");
    is_needed = true;
  }
  if (we_initiated_ && t.session_established < t.last_data_received &&
      age >= reject_after_time - keepalive_timeout - rekey_timeout) {
    LOG_WARN_TO(timers,
                "HANDSHAKE(REJECT_AFTER_TIME - KEEPALIVE_TIMEOUT - REKEY_TIMEOUT (on receive))");
    is_needed = true;
  }
  if (t.last_data_sent > t.last_packet_received &&
      t.now - t.last_packet_received >= keepalive_timeout + rekey_timeout &&
      std::exchange(t.handshake_wanted, false)) {
    LOG_WARN_TO(timers, "HANDSHAKE(KEEPALIVE + REKEY_TIMEOUT)");
    is_needed = true;
  }
  return is_needed;
}

bool PeerEngine::needs_keepalive() {
  Timers& t = timers_;
  bool is_due = false;
  if (t.last_data_received > t.last_packet_sent &&
      t.now - t.last_packet_sent >= keepalive_timeout && std::exchange(t.keepalive_wanted, false)) {
    LOG_DEBUG_TO(timers, "KEEPALIVE(KEEPALIVE_TIMEOUT)");
    is_due = true;
  }
  if (keepalive_interval_ > 0s && t.now - t.last_persistent_keepalive >= keepalive_interval_) {
    LOG_DEBUG_TO(timers, "KEEPALIVE(PERSISTENT_KEEPALIVE)");
    t.last_persistent_keepalive = t.now;
    is_due = true;
  }
  return is_due;
}

}  // namespace glissade
