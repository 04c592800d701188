// Times a full packet at both ends together, with its share of the acknowledgements.

#include <benchmark/benchmark.h>

#include "corvel/test_link.h"

namespace corvel {
namespace {

struct Ignorer final : DatagramReceiver {
  void on_datagram(WritableBytes payload) override { benchmark::DoNotOptimize(payload.data()); }
};

void quic_datagrams(benchmark::State& state) {
  TestLink link;
  link.handshake();
  Ignorer ignorer;
  link.server().set_datagram_receiver(&ignorer);
  const std::vector<std::uint8_t> payload(1280);
  // A pass counts as 48 iterations, so the time reported is for one datagram, though all 48 are
  // queued before the link moves them.
  while (state.KeepRunningBatch(48)) {
    for (int i = 0; i < 48; ++i) std::ignore = link.client().dgram_send(payload);
    link.exchange();
  }
  state.SetBytesProcessed(static_cast<std::int64_t>(link.server().stats().bytes_received));
}
BENCHMARK(quic_datagrams);

void quic_stream(benchmark::State& state) {
  TestLink link;
  link.handshake();
  // 62400 bytes for a pass of 48 iterations: an iteration stands for 1300 bytes, about a packet,
  // not for one write.
  std::vector<std::uint8_t> data(48 * 1300);
  while (state.KeepRunningBatch(48)) {
    std::ignore = link.client().stream_send(0, data, false);
    link.exchange();
    // Reading frees the stream's flow control window for the next pass. The buffer is reused, as
    // its content does not matter.
    std::ignore = link.server().stream_recv(0, data);
  }
  state.SetBytesProcessed(static_cast<std::int64_t>(link.server().stats().bytes_received));
}
BENCHMARK(quic_stream);

}  // namespace
}  // namespace corvel
