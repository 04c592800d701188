// The life of a connection, what its ends negotiate, and its keys.

#pragma once

#include "qlog/quic_frames.h"
#include "qlog/values.h"

namespace qlog::quic {

// Holds the records that follow a connection from listening to close: endpoints and state changes,
// then the negotiated versions, ALPN and transport parameters, then key changes. They are
// aggregates without behaviour. The OBJECT and NAMES lines in records.cc decide what is written
// and in which order, so a field added here stays out of the trace until it is listed there too.
// TupleEndpointInfo is shared by the records for start, tuple assignment and migration.
enum class TransportInitiator : u8 { local, remote };

// ---- Connectivity ----

enum class ConnectionState : u8 {
  attempted,
  peer_validated,
  handshake_started,
  early_write,
  handshake_completed,
  handshake_confirmed,
  closing,
  draining,
  closed
};
enum class ConnectionClosedTrigger : u8 {
  clean,
  handshake_timeout,
  idle_timeout,
  error,
  stateless_reset,
  version_mismatch,
  application
};
enum class MigrationState : u8 {
  probing_started,
  probing_abandoned,
  probing_successful,
  migration_started,
  migration_abandoned,
  migration_complete,
  unknown
};

struct TupleEndpointInfo {
  Opt<Text> ip_v4;
  Opt<u16> port_v4;
  Opt<Text> ip_v6;
  Opt<u16> port_v6;
  // Unset drops the member, while a list that is set but empty is written as `[]`.
  Opt<List<HexSlice>> connection_ids;
};

struct ServerListening {
  Opt<Text> ip_v4;
  Opt<u16> port_v4;
  Opt<Text> ip_v6;
  Opt<u16> port_v6;
  Opt<bool> retry_required;
};

struct ConnectionStarted {
  TupleEndpointInfo local;
  TupleEndpointInfo remote;
};

struct ConnectionClosed {
  Opt<TransportInitiator> initiator;
  // Holds either a TransportError or a CryptoError, never both; an error of the application goes
  // into the separate member below.
  Opt<ConnectionClosedEventError> connection_error;
  Opt<ApplicationError> application_error;
  Opt<u64> error_code;
  Opt<u64> internal_code;
  Opt<Text> reason;  // any bytes
  Opt<ConnectionClosedTrigger> trigger;
};

struct ConnectionIdUpdated {
  Opt<TransportInitiator> owner;
  Opt<HexSlice> old;
  // `new` is a C++ keyword. Key takes the trailing underscore off again, so the JSON member is
  // called `new`.
  Opt<HexSlice> new_;
};

struct SpinBitUpdated {
  bool state = false;
};

struct ConnectionStateUpdated {
  Opt<ConnectionState> old;
  // Starts as `attempted`, the first enumerator, and is written in any case, so an update that
  // forgets to set it reports that state.
  ConnectionState new_{};
};

struct TupleAssigned {
  Text tuple_id;
  Opt<TupleEndpointInfo> tuple_remote;
  Opt<TupleEndpointInfo> tuple_local;
};

struct MtuUpdated {
  Opt<u32> old;
  u32 new_ = 0;
  Opt<bool> done;
};

struct MigrationStateUpdated {
  Opt<MigrationState> old;
  MigrationState new_{};
  Opt<Text> tuple_id;
  Opt<TupleEndpointInfo> tuple_remote;
  Opt<TupleEndpointInfo> tuple_local;
};

// ---- Negotiation ----

struct QuicVersionInformation {
  Opt<List<Text>> server_versions;
  Opt<List<Text>> client_versions;
  Opt<Text> chosen_version;
};

struct AlpnIdentifier {
  Opt<Text> byte_value;
  Opt<Text> string_value;
};

struct AlpnInformation {
  Opt<List<AlpnIdentifier>> server_alpns;
  Opt<List<AlpnIdentifier>> client_alpns;
  Opt<AlpnIdentifier> chosen_alpn;
};

struct PreferredAddress {
  Text ip_v4;
  Text ip_v6;
  u16 port_v4 = 0;
  u16 port_v6 = 0;
  HexSlice connection_id;
  HexSlice stateless_reset_token;
};

struct UnknownTransportParameter {
  u64 id = 0;
  HexSlice value;
};

struct ParametersSet {
  Opt<TransportInitiator> initiator;  // whose they are
  Opt<bool> resumption_allowed;
  Opt<bool> early_data_enabled;
  Opt<Text> tls_cipher;
  Opt<HexSlice> original_destination_connection_id;
  Opt<HexSlice> initial_source_connection_id;
  Opt<HexSlice> retry_source_connection_id;
  Opt<HexSlice> stateless_reset_token;
  Opt<bool> disable_active_migration;
  Opt<u64> max_idle_timeout;
  Opt<u64> max_udp_payload_size;
  Opt<u64> ack_delay_exponent;
  Opt<u64> max_ack_delay;
  Opt<u64> active_connection_id_limit;
  Opt<u64> initial_max_data;
  Opt<u64> initial_max_stream_data_bidi_local;
  Opt<u64> initial_max_stream_data_bidi_remote;
  Opt<u64> initial_max_stream_data_uni;
  Opt<u64> initial_max_streams_bidi;
  Opt<u64> initial_max_streams_uni;
  Opt<PreferredAddress> preferred_address;
  // A plain List without Opt, so with nothing to report the member still appears, as
  // `"unknown_parameters":[]`.
  List<UnknownTransportParameter> unknown_parameters;
  Opt<u64> max_datagram_frame_size;
  Opt<bool> grease_quic_bit;
};

// Parameters remembered from an earlier connection for use with 0-RTT. Connection ids, the reset
// token, the preferred address and the two ack delay values of ParametersSet have no place here,
// because QUIC forbids a client to reuse remembered values of those.
struct ParametersRestored {
  Opt<bool> disable_active_migration;
  Opt<u64> max_idle_timeout;
  Opt<u64> max_udp_payload_size;
  Opt<u64> active_connection_id_limit;
  Opt<u64> initial_max_data;
  Opt<u64> initial_max_stream_data_bidi_local;
  Opt<u64> initial_max_stream_data_bidi_remote;
  Opt<u64> initial_max_stream_data_uni;
  Opt<u64> initial_max_streams_bidi;
  Opt<u64> initial_max_streams_uni;
  Opt<u64> max_datagram_frame_size;
  Opt<bool> grease_quic_bit;
};

// ---- Keys. The format has room for the keys themselves; traces leave the machine, so it stays
// empty. ----

enum class KeyType : u8 {
  server_initial_secret,
  client_initial_secret,
  server_handshake_secret,
  client_handshake_secret,
  server_0rtt_secret,
  client_0rtt_secret,
  server_1rtt_secret,
  client_1rtt_secret,
  unknown
};
enum class KeyUpdateOrRetiredTrigger : u8 { tls, remote_update, local_update };

struct KeyUpdated {
  KeyType key_type{};
  // The OBJECT lines list the key members like any others, so text set here would be written to
  // the trace. The rule above holds only while callers leave them unset, which also drops the
  // member.
  Opt<Text> old;
  Opt<Text> new_;
  Opt<u64> key_phase;
  Opt<KeyUpdateOrRetiredTrigger> trigger;
};

struct KeyDiscarded {
  KeyType key_type{};
  Opt<Text> key;
  Opt<u64> key_phase;
  Opt<KeyUpdateOrRetiredTrigger> trigger;
};

}  // namespace qlog::quic
