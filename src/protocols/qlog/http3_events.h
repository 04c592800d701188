// The frames and events of HTTP/3.

#pragma once

#include <variant>

#include "qlog/values.h"

namespace qlog::http3 {

// Declares the enumerations, frames and events of HTTP/3 as plain aggregates, which callers fill
// and the put() overloads in records.cc turn into JSON. A member held in Opt is left out of the
// JSON when unset. A plain member is written whatever its value, so a forgotten id shows as 0 and
// a forgotten enumeration as its first name. Frame contents travel as an Http3Frame inside a
// StreamFrame, whose layout the created and parsed events share.
enum class Initiator : u8 { local, remote };
enum class StreamType : u8 {
  request,
  control,
  push,
  reserved,
  unknown,
  qpack_encode,
  qpack_decode
};
enum class PriorityUpdatedTrigger : u8 { client_signal_received, local, other };
enum class PriorityUpdatedReason : u8 {
  client_signal_only,
  client_server_merged,
  local_policy,
  other
};
enum class PushDecision : u8 { claimed, abandoned };

struct HttpHeader {
  Opt<Text> name;
  Opt<Text> name_bytes;
  Opt<Text> value;
  Opt<Text> value_bytes;
};

struct Setting {
  Opt<Text> name;
  Opt<u64> name_bytes;  // the identifier
  u64 value = 0;
};

namespace frame {

struct Data {
  Opt<RawInfo> raw{};
};
struct Headers {
  List<HttpHeader> headers;
  Opt<RawInfo> raw{};
};
struct CancelPush {
  u64 push_id = 0;
  Opt<RawInfo> raw{};
};
struct Settings {
  List<Setting> settings;
  Opt<RawInfo> raw{};
};
struct PushPromise {
  u64 push_id = 0;
  List<HttpHeader> headers;
  Opt<RawInfo> raw{};
};
struct Goaway {
  u64 id = 0;
  Opt<RawInfo> raw{};
};
struct MaxPushId {
  u64 push_id = 0;
  Opt<RawInfo> raw{};
};
struct PriorityUpdate {
  Opt<u64> stream_id;
  Opt<u64> push_id;
  Text priority_field_value;
  Opt<RawInfo> raw{};
};
struct Reserved {
  u64 frame_type_bytes = 0;
  Opt<RawInfo> raw{};
};
struct Unknown {
  u64 frame_type_bytes = 0;
  Opt<RawInfo> raw{};
};

}  // namespace frame

// The put() for std::variant accepts this derived struct and visits the form it holds, so a new
// frame needs both a place in this list and a FRAME line in records.cc.
struct Http3Frame : std::variant<frame::Data, frame::Headers, frame::CancelPush, frame::Settings,
                                 frame::PushPromise, frame::Goaway, frame::MaxPushId,
                                 frame::PriorityUpdate, frame::Reserved, frame::Unknown> {
  using variant::variant;
};

struct ParametersSet {
  Opt<Initiator> initiator;
  Opt<u64> max_field_section_size;
  Opt<u64> max_table_capacity;
  Opt<u64> blocked_streams_count;
  Opt<u16> extended_connect;
  Opt<u16> h3_datagram;
  Opt<bool> waits_for_settings;
};

struct ParametersRestored {
  Opt<u64> max_field_section_size;
  Opt<u64> max_table_capacity;
  Opt<u64> blocked_streams_count;
  Opt<u16> extended_connect;
  Opt<u16> h3_datagram;
};

struct StreamTypeSet {
  Opt<Initiator> initiator;
  u64 stream_id = 0;
  StreamType stream_type{};
  Opt<u64> stream_type_bytes;
  Opt<u64> associated_push_id;
};

struct PriorityUpdated {
  Opt<u64> stream_id;
  Opt<u64> push_id;
  Opt<Text> old;
  Text new_;
  Opt<PriorityUpdatedTrigger> trigger;
  Opt<PriorityUpdatedReason> reason;
};

struct StreamFrame {
  u64 stream_id = 0;
  Opt<u64> length;  // of the payload
  Http3Frame frame;
  Opt<RawInfo> raw{};
};
// Adds no members: EventData takes the event type from the C++ type of the record, so created and
// parsed need types of their own, though the put() of StreamFrame writes both.
struct FrameCreated : StreamFrame {};
struct FrameParsed : StreamFrame {};

struct HttpDatagram {
  // The id of the stream divided by four, as HTTP datagrams carry it: 3 stands for stream 12.
  u64 quarter_stream_id = 0;
  Opt<List<Text>> datagram;
  Opt<RawInfo> raw;
};
struct DatagramCreated : HttpDatagram {};
struct DatagramParsed : HttpDatagram {};

struct PushResolved {
  Opt<u64> push_id;
  Opt<u64> stream_id;
  PushDecision decision{};
};

}  // namespace qlog::http3
