// An established connection gets any frames from a peer that has its keys, between any calls of its
// application. It may close, but nothing may break, and it holds no more than it has allowed.

#include <fuzzer/FuzzedDataProvider.h>

#include <cstdlib>

#include "corvel/test_link.h"

using namespace corvel;

namespace {

constexpr std::uint64_t window = 20'000;

Config tight_config(bool is_server) {
  Config config = test_config(is_server);
  config.set_initial_max_data(window);
  // The ceiling equals the initial window, so the window has no room to grow and the bound checked
  // after each step stays the same.
  config.connection_window_ceiling = window;
  config.set_initial_max_stream_data_bidi_local(3000);
  config.set_initial_max_stream_data_bidi_remote(3000);
  config.set_initial_max_streams_bidi(4);
  config.set_active_connection_id_limit(3);
  config.enable_dgram(true, 3, 3);
  config.pmtu_discovery = config.track_peer_stream_limit = true;
  config.key_update_packets = 20;
  return config;
}

void act(FuzzedDataProvider& input, TestLink& link, Connection& tested, Connection& peer) {
  static std::array<std::uint8_t, 5000> room;
  // IDs 0 to 19 cover five streams of each of the four kinds. The fifth bidirectional one, such as
  // 16 after 0, 4, 8 and 12, lies beyond the limit of 4.
  const auto id = input.ConsumeIntegralInRange<std::uint64_t>(0, 19);
  auto some = [&] {
    return WritableBytes(room).first(input.ConsumeIntegralInRange<std::size_t>(0, room.size()));
  };
  auto amount = [&] { return input.ConsumeIntegral<std::uint8_t>(); };
  switch (input.ConsumeIntegralInRange(0, 11)) {
    case 0:
      // 64 of the 256 values pass, so about one send in four also ends the stream.
      std::ignore = tested.stream_send(id, some(), amount() < 64);
      return;
    case 1:
      std::ignore = tested.stream_recv(id, some());
      return;
    case 2:
      std::ignore =
          tested.stream_shutdown(id, input.ConsumeBool() ? Shutdown::Read : Shutdown::Write, 1);
      return;
    case 3:
      std::ignore = tested.stream_priority(id, amount(), id % 3 == 0);
      return;
    case 4:
      std::ignore =
          tested.stream_writable(tested.stream_writable_next().value_or(id), some().size());
      return;
    case 5:
      std::ignore = tested.dgram_send(some());
      return;
    case 6:
      std::ignore = tested.new_scid(ConnectionId::random(), {amount()}, true);
      return;
    case 7:
      // A remainder of 0 brings the original port back; the others look like a client that has
      // moved.
      link.mapped_address.port = TestLink::client_address.port + id % 5;
      return;
    case 8:
      // An odd ID sets the loss to 1, an even one sets it back to 0. The setting outlasts this run
      // of at most 2550 milliseconds, until the same case is drawn again.
      link.conditions.loss = id % 2 ? 1 : 0;
      return link.run_for(std::chrono::milliseconds(10 * amount()));
    default:
      // Four of the twelve draws land here, which makes injected frames the commonest step.
      std::ignore = link.inject(peer, Bytes(input.ConsumeBytes<std::uint8_t>(amount())));
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static Config client = tight_config(false), server = tight_config(true);
  FuzzedDataProvider input(data, size);
  // The configs live on from one input to the next, so the algorithm is set anew before each link
  // is made.
  client.recovery.cc_algorithm = server.recovery.cc_algorithm =
      input.PickValueInArray({CongestionAlgorithm::Cubic, CongestionAlgorithm::Bbr2Gcongestion});
  TestLink link(client, server);
  if (!link.handshake()) std::abort();

  const bool tests_server = input.ConsumeBool();
  Connection& tested = tests_server ? link.server() : link.client();
  while (input.remaining_bytes() > 0 && !tested.is_closed()) {
    act(input, link, tested, tests_server ? link.client() : link.server());
    const FlowStatistics flow = tested.flow_stats();
    if (flow.receive_buffer_sum > window || flow.tx_buffered > flow.send_buffer_sum ||
        flow.rx_data_consumed > flow.rx_data || flow.tx_data > flow.max_tx_data) {
      std::abort();
    }
  }
  // Timers and packets under way get another second after the last step, also when the connection
  // has closed.
  link.run_for(std::chrono::seconds(1));
  return 0;
}
