/*
 * Names the alternatives and fields of the provider states; to_debug() prints them under these
 * names and in this order, so a change here changes the logged text.
 */
#include "packet_tunnel_types/provider_state.h"

#include "record/describe.h"

namespace packet_tunnel_types {

DESCRIBE_RECORD(Connected) {
  record.field("via", via);
  record.field("source_ip", source_ip);
  record.field("peer_addr", peer_addr);
  record.field("tunnel_interface", tunnel_interface);
}

DESCRIBE_RECORD(Failed) { record.field("reason", reason); }

DESCRIBE_UNION(ProviderState) {
  choice.variant<Disconnected>("Disconnected");
  choice.variant<Connecting>("Connecting");
  choice.variant<Connected>("Connected");
  choice.variant<Failed>("Failed");
  choice.variant<PublishingDns>("PublishingDns");
}

}  // namespace packet_tunnel_types
