/*
 * Gives the connection enumerations their texts, through descriptions that the record library
 * reads. The texts are spelled out apart from the enumerators, so renaming an enumerator does not
 * change its text, and a new enumerator needs its own line here.
 */
#include "edge/connection_choices.h"

#include "record/describe.h"

namespace edge {

DESCRIBE_ENUMERATION(EdgeProtocolChoice) {
  enumeration.value<EdgeProtocolChoice::Wireguard>("Wireguard");
  enumeration.value<EdgeProtocolChoice::MasqueH3>("MasqueH3");
  enumeration.value<EdgeProtocolChoice::MasqueH2>("MasqueH2");
  enumeration.value<EdgeProtocolChoice::MasqueH3WithH2Fallback>("MasqueH3WithH2Fallback");
}

DESCRIBE_ENUMERATION(ProtocolRacePreference) {
  enumeration.value<ProtocolRacePreference::AsConfigured>("AsConfigured");
  enumeration.value<ProtocolRacePreference::SwapPrimaryAndSecondary>("SwapPrimaryAndSecondary");
}

DESCRIBE_ENUMERATION(AddressFamilyPreference) {
  enumeration.value<AddressFamilyPreference::RejectLowIpv6PathMtu>("RejectLowIpv6PathMtu");
  enumeration.value<AddressFamilyPreference::PreferIpv4>("PreferIpv4");
}

// Unlike the three above, this one and the next use lower case with underscores, so
// NetworkExtension becomes "network_extension".
DESCRIBE_ENUMERATION(ConnectionDataPlane) {
  enumeration.value<ConnectionDataPlane::Daemon>("daemon");
  enumeration.value<ConnectionDataPlane::NetworkExtension>("network_extension");
}

DESCRIBE_ENUMERATION(GlobalAccelerationEndpoint) {
  enumeration.value<GlobalAccelerationEndpoint::GlobalAcceleration>("global_acceleration");
  enumeration.value<GlobalAccelerationEndpoint::Anycast>("anycast");
}

// Takes the text from the description above, so there is one place to change it.
std::string_view to_text(GlobalAccelerationEndpoint endpoint) { return record::text_of(endpoint); }

}  // namespace edge
