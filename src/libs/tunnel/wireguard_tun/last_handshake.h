// glissade/initiation_times.h for the keys of registrations: by these functions the times of a
// key's handshakes pass from one process to the next.

#pragma once

#include <optional>

#include "registration/tunnel_keys.h"
#include "timing/date_time.h"

namespace wireguard_tun {

// None for a key with which this process knows of no handshake, and for one of MASQUE.
std::optional<timing::WallTime> last_handshake(const registration::TunnelClientPublicKey& key);

// The next handshake with this key will carry a later time.
void shake_hands_after(const registration::TunnelClientPublicKey& key, timing::WallTime time);

}  // namespace wireguard_tun
