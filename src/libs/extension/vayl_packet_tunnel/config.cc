/*
 * Turns a JSON start document into a ParsedConfig, or into one of two errors: InvalidParameter if
 * it does not read, ConfigError if it reads but cannot be used. The strict read comes first; when
 * it fails, a second, lenient read of the keys decides which error applies. A document that reads
 * then passes through is_usable. The result supplies the network settings and is compared with a
 * later document to see whether a running tunnel can take it over.
 */
#include "vayl_packet_tunnel/config.h"

#include "events/log.h"
#include "record/describe.h"

namespace vayl_packet_tunnel {

using Document = start_document::PacketTunnelRegistrationData;

// The keys of a document as mere texts.
struct KeyTexts {
  // Plain text accepts what the real key types refuse, so a document with a bad key can still be
  // read this far.
  std::string client_public_key;
  secret::Text client_secret_key;
  RECORD(KeyTexts);
};
// Repeats the nesting of the full document, in which the keys lie under "registration".
struct DocumentKeys {
  KeyTexts registration;
  RECORD(DocumentKeys);
};

DESCRIBE_RECORD(KeyTexts) {
  record.field("client_public_key", client_public_key);
  record.field("client_secret_key", client_secret_key).secret();
}
DESCRIBE_RECORD(DocumentKeys) { record.field("registration", registration); }

namespace {

template <class Key>
bool is_base64(std::string_view name, std::string_view text) {
  auto key = Key::from_text(text);
  if (!key) LOG_WARN("Rejecting config: {} is not valid base64", name).with("error", key.error());
  return key.has_value();
}

// `from_json` refuses such a key too, but the caller would then report a malformed document in
// place of an unusable one.
bool has_unusable_key(std::string_view document) {
  auto read = record::from_json<DocumentKeys>(document);
  // If not even the key texts can be read, the document is malformed and the keys are not to
  // blame.
  if (!read) return false;
  const KeyTexts& keys = read->registration;
  // The check stops at the first bad key, so a document with two of them logs one warning.
  return !is_base64<registration::TunnelClientPublicKey>("client public key",
                                                         keys.client_public_key) ||
         !is_base64<registration::TunnelClientSecretKey>("client secret key",
                                                         keys.client_secret_key.reveal());
}

bool is_usable(const Document& document) {
  using settings::VaylTunnelProtocol;
  auto key_type = document.registration.key_tunnel_type;
  // Every choice other than Wireguard needs a Masque key, so a new protocol choice would count as
  // Masque here.
  auto needed = document.protocol == edge::EdgeProtocolChoice::Wireguard
                    ? VaylTunnelProtocol::Wireguard
                    : VaylTunnelProtocol::Masque;
  // The first check that fails decides the logged reason. The key length comes last because it is
  // measured against the key type, which must first agree with the protocol.
  if (document.endpoints.empty()) {
    LOG_WARN("Rejecting config: no edge endpoints");
  } else if (document.always_included_ips.empty()) {
    LOG_WARN("Rejecting config: always_included_ips is empty");
  } else if (needed != key_type) {
    LOG_WARN("Rejecting config: transport protocol disagrees with registration key type")
        .with("protocol_tunnel_type", to_debug(needed))
        .with("key_tunnel_type", to_debug(key_type));
  } else if (!document.registration.client_public_key.key_length_matches_protocol(key_type)) {
    LOG_WARN("Rejecting config: client public key length does not match protocol")
        .with("key_tunnel_type", to_debug(key_type));
  } else {
    return true;
  }
  return false;
}

}  // namespace

std::expected<ParsedConfig, FfiResult> ParsedConfig::parse(std::string_view document) {
  auto read = record::from_json<Document>(document);
  if (!read) {
    if (has_unusable_key(document)) return std::unexpected(FfiResult::ConfigError);
    LOG_WARN("Rejecting config: could not deserialize tunnel registration")
        .with("error", read.error());
    return std::unexpected(FfiResult::InvalidParameter);
  }
  if (!is_usable(*read)) return std::unexpected(FfiResult::ConfigError);
  // Resetting the whole group also lets two documents with discovery off compare equal in
  // has_same_connection, whatever intervals they carried.
  if (!read->pmtud.enable_pmtud) read->pmtud = {};  // its interval means nothing then
  return ParsedConfig{*std::move(read)};
}

packet_tunnel_types::ProviderNetworkSettings ParsedConfig::network_settings() const {
  return {.local_ipv4 = local_ipv4,
          .local_ipv6 = local_ipv6,
          .dns_servers = dns_servers,
          .dns_search_domains = dns_search_domains,
          .mtu = mtu,
          .split_routes = packet_tunnel_types::SplitRoutes::from(split_routes)};
}

// Takes its argument by value, since it overwrites the changeable fields with its own and then
// compares everything else. If DNS servers and MTU both differ, the servers are evened out, the
// MTU is not, and the answer is false. A field added to the document counts as part of the
// connection until it is copied here.
bool ParsedConfig::has_same_connection(ParsedConfig other) const {
  other.split_routes = split_routes;
  other.dns_servers = dns_servers;
  other.dns_search_domains = dns_search_domains;
  other.connection_id = connection_id;
  // Init moves the timeouts out of the config it keeps, so they would differ from those of nearly
  // any later document that sets them.
  other.dynamic_timeouts = dynamic_timeouts;
  return static_cast<const Document&>(other) == static_cast<const Document&>(*this);
}

}  // namespace vayl_packet_tunnel
