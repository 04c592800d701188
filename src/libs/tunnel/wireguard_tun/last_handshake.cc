/*
 * Carries handshake times between registrations and glissade, turning each key into a WireGuard
 * public key first. For a key whose length does not fit, last_handshake() gives none and
 * shake_hands_after() does nothing.
 */
#include "wireguard_tun/last_handshake.h"

#include "glissade/initiation_times.h"

namespace wireguard_tun {

using registration::TunnelClientPublicKey;

namespace {

std::optional<glissade::PublicKey> wireguard_key(const TunnelClientPublicKey& key) {
  // load_le() gets a bare pointer, so the length is checked here.
  if (!key.key_length_matches_protocol(settings::VaylTunnelProtocol::Wireguard))
    return std::nullopt;
  return glissade::load_le<glissade::PublicKey>(key.as_bytes().data());
}

}  // namespace

std::optional<timing::WallTime> last_handshake(const TunnelClientPublicKey& key) {
  return wireguard_key(key).and_then(glissade::latest_initiation);
}

void shake_hands_after(const TunnelClientPublicKey& key, timing::WallTime time) {
  if (auto ours = wireguard_key(key)) glissade::initiate_after(*ours, time);
}

}  // namespace wireguard_tun
