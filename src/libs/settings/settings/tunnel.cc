#include "settings/tunnel.h"

#include "record/describe.h"

namespace settings {

DESCRIBE_ENUMERATION(VaylTunnelProtocol) {
  enumeration.value<VaylTunnelProtocol::Masque>("masque", "MASQUE");
  enumeration.value<VaylTunnelProtocol::Wireguard>("wireguard", "WireGuard").or_any_other();
}

DESCRIBE_ENUMERATION(MasqueHttpVersion) {
  enumeration.value<MasqueHttpVersion::H2Only>("h2_only", "MASQUE (HTTP/2)");
  enumeration.value<MasqueHttpVersion::H3Only>("h3_only", "MASQUE (HTTP/3)");
  enumeration.value<MasqueHttpVersion::H3WithH2Fallback>("h3_with_h2_fallback",
                                                         "MASQUE (HTTP/3 with HTTP/2 fallback)");
}

DESCRIBE_RECORD(MasqueProtocolSettings) {
  record.field("http_version", http_version).key("masque_http_version");
}

std::string MasqueProtocolSettings::to_text() const {
  return "\n  HTTP Version: " + std::string(record::display_of(http_version));
}

DESCRIBE_ENUMERATION(PostQuantumSupport) {
  enumeration.value<PostQuantumSupport::EnabledWithDowngrades>("enabled_with_downgrades",
                                                               "Enabled (downgrades allowed)");
  enumeration.value<PostQuantumSupport::Enabled>("enabled", "Enabled");
  enumeration.value<PostQuantumSupport::Disabled>("disabled", "Disabled");
}

DESCRIBE_ENUMERATION(TunnelProvider) {
  enumeration.value<TunnelProvider::Daemon>("daemon", "Daemon");
  enumeration.value<TunnelProvider::NetworkExtension>("network_extension", "Network Extension");
}

DESCRIBE_ENUMERATION(SupportedCongestionControl) {
  enumeration.value<SupportedCongestionControl::CwndMax>("cwnd_max");
  enumeration.value<SupportedCongestionControl::Cubic>("cubic");
  enumeration.value<SupportedCongestionControl::Bbr2GCongestion>("bbr2_gcongestion");
}

std::string algorithm_name(SupportedCongestionControl control) {
  return std::string(record::text_of(control));
}

std::string TunnelReceiveBuffer::to_text() const {
  return is_os_default() ? "OS default" : std::to_string(bytes_) + " bytes";
}

std::string TunnelReceiveBuffer::to_debug() const {
  return is_os_default() ? "OsDefault" : "Bytes(" + std::to_string(bytes_) + ")";
}

}  // namespace settings
