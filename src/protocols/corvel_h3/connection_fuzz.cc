// A peer that writes, ends and resets any bytes on a few streams. Polling must come to an end, and
// must say nothing more of a request that has ended.

#include <fuzzer/FuzzedDataProvider.h>

#include <set>

#include "corvel/test_link.h"
#include "corvel_h3/connection.h"

namespace {

using namespace corvel_h3;

// Polls until nothing is left and aborts if a request in `ended` is heard of again. GOAWAY and
// priority updates are exempt, as their ids come from frames and may name a request that has
// ended.
void read_all(Connection& h3, corvel::Connection& quic, std::set<std::uint64_t>& ended) {
  while (auto event = h3.poll(quic)) {
    if (event->kind == Event::GoAway || event->kind == Event::PriorityUpdate) continue;
    if (ended.contains(event->id)) std::abort();
    if (event->kind == Event::Finished || event->kind == Event::Reset) ended.insert(event->id);
    // Five bytes at a time make longer bodies take several calls. Reading must run dry, or `Data`
    // is not told again.
    std::uint8_t piece[5];
    while (event->kind == Event::Data && h3.recv_body(quic, event->id, piece)) continue;
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const corvel::Config client = corvel::test_config(false);
  static const corvel::Config server = corvel::test_config(true);
  corvel::TestLink link(client, server);
  if (!link.handshake()) std::abort();

  FuzzedDataProvider input(data, size);
  const bool is_server = input.ConsumeBool();
  corvel::Connection& ours = is_server ? link.server() : link.client();
  corvel::Connection& theirs = is_server ? link.client() : link.server();
  Connection h3 = Connection::with_transport(ours, {}).value();
  // Request 0 ends at once and request 4 stays open, so responses meet both states.
  for (int i = 0; i < 2 && !is_server; ++i)
    h3.send_request(ours, Headers{{":method", "GET"}}, i == 0).value();

  std::set<std::uint64_t> ended;
  const std::uint64_t uni = is_server ? 2 : 3;
  // Each round before the last takes at least one byte, so the input runs out. The last round
  // polls whatever its action is.
  for (bool last = false; !last;) {
    link.run_for(std::chrono::milliseconds(30));
    last = input.remaining_bytes() == 0;
    auto action = input.ConsumeIntegral<std::uint8_t>();
    if (last || action & 1) read_all(h3, ours, ended);
    const std::uint64_t id = input.PickValueInArray<std::uint64_t>({uni, 0, 4, uni + 4, uni + 8});
    // The high half of the action picks the deed: 0xf0 and up resets the stream, 0xe0 to 0xef ends
    // it after the bytes, and less only writes.
    if (action >> 4 == 15) {
      std::ignore = theirs.stream_shutdown(id, corvel::Shutdown::Write, action);
    } else {
      auto bytes = input.ConsumeBytes<std::uint8_t>(input.ConsumeIntegral<std::uint8_t>());
      std::ignore = theirs.stream_send(id, bytes, action >> 4 == 14);
    }
  }
  return 0;
}
