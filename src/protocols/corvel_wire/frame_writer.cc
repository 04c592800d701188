// The layout of each frame is told once, to a `Measure` for its size and to a `Write` for its
// bytes.

#include <algorithm>

#include "corvel_wire/frame.h"
#include "octets/octets.h"

namespace corvel_wire {
namespace {

// Takes the same calls as `Write` but only adds up sizes. What each method adds must equal what
// the method of that name puts in `Write`, or a buffer sized by wire_len would not be filled
// exactly.
struct Measure {
  void number(std::uint64_t value) { size += octets::varint_len(value); }
  // Two bytes whatever the size, because `Write` forces that width. So a header's length can be
  // told before the size of its data is known.
  void data_length(std::size_t) { size += 2; }
  void bytes(Bytes data) { size += data.size(); }
  void zeros(std::size_t count) { size += count; }

  std::size_t size = 0;
};

// A put that fails clears `fits` and the later calls still run, so Layout needs no error handling
// of its own.
struct Write {
  explicit Write(WritableBytes out) : writer(out) {}

  void number(std::uint64_t value) { fits &= writer.put_varint(value).has_value(); }
  // A varint of two bytes holds at most 16383, which bounds the data of one frame.
  void data_length(std::size_t size) { fits &= writer.put_varint_with_len(size, 2).has_value(); }
  void bytes(Bytes data) { fits &= writer.put_bytes(data).has_value(); }
  void zeros(std::size_t count) {
    // The fill is cut to the room left, so a count that is too large writes nothing past the end;
    // the skip below then gets the full count and reports the failure.
    std::fill_n(writer.as_mut().data(), std::min(count, writer.cap()), 0);
    fits &= writer.skip(count).has_value();
  }

  octets::ByteWriter writer;
  bool fits = true;
};

template <class Out>
struct Layout {
  // The fold over the comma runs from left to right, so the values reach the wire in the order of
  // the arguments.
  void numbers(auto... values) { (out.number(values), ...); }
  // Gives 1 for uni and 0 otherwise, as the two types of such a frame are neighbours: MaxStreams
  // is 0x12, or 0x12 + 1 = 0x13 for uni.
  static int of(StreamKind kind) { return kind == StreamKind::uni; }

  void crypto_header(std::uint64_t offset, std::size_t size) {
    numbers(0x06, offset);
    out.data_length(size);
  }
  void stream_header(std::uint64_t id, std::uint64_t offset, std::size_t size, bool fin) {
    // These types promise both an offset and a length, so the offset is written even when it is 0.
    // Only the lowest bit differs with `fin`, and both types take one byte.
    numbers(fin ? 0x0f : 0x0e, id, offset);
    out.data_length(size);
  }
  void dgram_header(std::size_t size) {
    numbers(0x31);
    out.data_length(size);
  }

  void operator()(const frame::Padding& f) { out.zeros(f.size); }
  void operator()(const frame::Ping&) { numbers(0x01); }
  // The ranges are stored in ascending order but go out from the highest down, so the last one is
  // written first. There must be at least one range, as the count written is that of the further
  // ones.
  void operator()(const frame::Ack& f) {
    numbers(f.ecn_counts ? 0x03 : 0x02, f.largest(), f.delay, f.ranges.size() - 1,
            f.ranges.back().size() - 1);
    // The decrement happens in the condition, so of three ranges the body sees i = 1 and then i =
    // 0; the last was written above.
    for (std::size_t i = f.ranges.size() - 1; i-- > 0;) {
      // Gaps and sizes are sent less one. With 1 up to but not including 3 below 7 up to 10,
      // packets 3 to 6 are missing: the gap is 7 - 3 - 1 = 3 and the size 2 - 1 = 1. Ranges that
      // touch would make the gap wrap, so they must be merged before.
      numbers(f.ranges[i + 1].start - f.ranges[i].end - 1, f.ranges[i].size() - 1);
    }
    if (const auto& ecn = f.ecn_counts)
      numbers(ecn->ect0_count, ecn->ect1_count, ecn->ecn_ce_count);
  }
  void operator()(const frame::ResetStream& f) {
    numbers(0x04, f.stream_id, f.error_code, f.final_size);
  }
  void operator()(const frame::StopSending& f) { numbers(0x05, f.stream_id, f.error_code); }
  void operator()(const frame::Crypto& f) {
    crypto_header(f.offset, f.data.size());
    out.bytes(f.data);
  }
  void operator()(const frame::NewToken& f) {
    numbers(0x07, f.token.size());
    out.bytes(f.token);
  }
  void operator()(const frame::Stream& f) {
    stream_header(f.stream_id, f.offset, f.data.size(), f.fin);
    out.bytes(f.data);
  }
  void operator()(const frame::MaxData& f) { numbers(0x10, f.max); }
  void operator()(const frame::MaxStreamData& f) { numbers(0x11, f.stream_id, f.max); }
  void operator()(const frame::MaxStreams& f) { numbers(0x12 + of(f.kind), f.max); }
  void operator()(const frame::DataBlocked& f) { numbers(0x14, f.limit); }
  void operator()(const frame::StreamDataBlocked& f) { numbers(0x15, f.stream_id, f.limit); }
  void operator()(const frame::StreamsBlocked& f) { numbers(0x16 + of(f.kind), f.limit); }
  void operator()(const frame::NewConnectionId& f) {
    numbers(0x18, f.sequence, f.retire_prior_to, f.id.size());  // the size takes one byte
    out.bytes(f.id.bytes());
    out.bytes(f.reset_token);
  }
  void operator()(const frame::RetireConnectionId& f) { numbers(0x19, f.sequence); }
  void operator()(const frame::PathChallenge& f) {
    numbers(0x1a);
    out.bytes(f.data);
  }
  void operator()(const frame::PathResponse& f) {
    numbers(0x1b);
    out.bytes(f.data);
  }
  void operator()(const frame::ConnectionClose& f) {
    // Only the transport's own close names the frame type that caused it; the application's has no
    // such field.
    f.is_app ? numbers(0x1d, f.error_code) : numbers(0x1c, f.error_code, f.frame_type);
    numbers(f.reason.size());
    out.bytes(f.reason);
  }
  void operator()(const frame::HandshakeDone&) { numbers(0x1e); }
  void operator()(const frame::Datagram& f) {
    dgram_header(f.data.size());
    out.bytes(f.data);
  }

  Out out;
};

}  // namespace

std::size_t wire_len(const Frame& frame) {
  Layout<Measure> layout;
  // The visitor is passed as an lvalue, so the total gathers in this `layout` and can be read
  // afterwards.
  std::visit(layout, frame);
  return layout.out.size;
}

// On failure `out` may already hold a part of the frame.
Result<std::size_t> write_frame(const Frame& frame, WritableBytes out) {
  Layout layout{Write(out)};
  std::visit(layout, frame);
  if (!layout.out.fits) return fail(Error::BufferTooShort);
  return layout.out.writer.off();
}

// The size 0 can stand for any other, as the length field has a fixed width. At offset 0 this
// gives 1 + 1 + 2 = 4 bytes, at offset 16384 it gives 1 + 4 + 2 = 7.
std::size_t crypto_header_len(std::uint64_t offset) {
  Layout<Measure> layout;
  layout.crypto_header(offset, 0);
  return layout.out.size;
}

// Neither the size nor `fin` changes the result. Stream 4 at offset 1000 takes 1 + 1 + 2 + 2 = 6
// bytes.
std::size_t stream_header_len(std::uint64_t stream_id, std::uint64_t offset) {
  Layout<Measure> layout;
  layout.stream_header(stream_id, offset, 0, false);
  return layout.out.size;
}

// Reports no failure, so `out` must have at least the room that crypto_header_len tells for this
// offset.
void encode_crypto_header(std::uint64_t offset, std::size_t size, WritableBytes out) {
  Layout{Write(out)}.crypto_header(offset, size);
}

// As above, the caller provides the room, here by stream_header_len.
void encode_stream_header(std::uint64_t stream_id, std::uint64_t offset, std::size_t size, bool fin,
                          WritableBytes out) {
  Layout{Write(out)}.stream_header(stream_id, offset, size, fin);
}

void encode_dgram_header(std::size_t size, WritableBytes out) {
  Layout{Write(out)}.dgram_header(size);
}

}  // namespace corvel_wire
