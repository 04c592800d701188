/*
 * Turns the configured protocol choice into the dialers to use, the primary one first; a fixed
 * choice yields one dialer, and only HTTP/3 with fallback yields two.
 */
#include "vayl_edge/protocols.h"

#include "events/log.h"
#include "h2_tun/dialer.h"
#include "h3_tun/dialer.h"
#include "wireguard_tun/dialer.h"

namespace vayl_edge {

Protocols protocols_for(edge::EdgeProtocolChoice choice, edge::ProtocolRacePreference preference) {
  const edge_dialer::Dialer *h3 = &h3_tun::dialer(), *h2 = &h2_tun::dialer();
  switch (choice) {
    using enum edge::EdgeProtocolChoice;
    case Wireguard:
      return {&wireguard_tun::dialer()};
    case MasqueH3:
      return {h3};
    case MasqueH2:
      return {h2};
    case MasqueH3WithH2Fallback:
      break;
  }
  // Any preference other than AsConfigured puts HTTP/2 ahead of HTTP/3.
  if (preference == edge::ProtocolRacePreference::AsConfigured) return {h3, h2};
  LOG_DEBUG("Swapping protocol race order")
      .with("primary", h2->name())
      .with("secondary", h3->name());
  return {h2, h3};
}

}  // namespace vayl_edge
