// Any bytes must be read as a header and as frames without harm, and what was read must survive
// being written.

#include <cstdlib>

#include "corvel_wire/frame.h"
#include "corvel_wire/packet_key.h"

using namespace corvel_wire;

namespace {

void read_header(Bytes packet) {
  const auto header = Header::from_bytes(packet, 8);
  if (!header) return;
  header->to_text();
  verify_retry_integrity(packet, ConnectionId());

  static const PacketKey key = PacketKey::initial({}, false).value();
  // The key works in place, and the fuzzer's input must stay as it is.
  std::vector<std::uint8_t> copy(packet.begin(), packet.end());
  if (const auto hidden = key.unprotect_header(copy, header->size)) {
    std::ignore = key.open(copy, header->size + hidden->number_size, hidden->truncated_number);
  }
}

void read_frames(Bytes payload) {
  // The second reading has its own vector, so it cannot disturb the ranges of the first frame.
  std::vector<Range> ranges, ranges_again;
  while (const auto frame = read_frame(payload, PacketType::Short, ranges)) {
    std::vector<std::uint8_t> written(wire_len(*frame));
    // An error compares unequal too, so this catches both a failed write and a size other than
    // wire_len told.
    if (write_frame(*frame, written) != written.size()) std::abort();
    Bytes rest = written;
    const auto again = read_frame(rest, PacketType::Short, ranges_again);
    if (!again || !rest.empty() || frame_text(*again) != frame_text(*frame)) std::abort();
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  read_header({data, size});
  // 16383 is the most that the writer's two-byte length can tell; longer data could be read but
  // not written back.
  read_frames({data, std::min<std::size_t>(size, 16383)});
  return 0;
}
