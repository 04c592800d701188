// Any bytes must be read without harm, and what was read must survive being written.

#include <cstdlib>

#include "corvel_wire/transport_params.h"

using corvel_wire::TransportParams;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  for (const bool is_server : {false, true}) {
    auto params = TransportParams::decode({data, size}, is_server, 100);
    if (!params) continue;
    params->to_debug();
    params->unknown_params.clear();

    std::array<std::uint8_t, 256> room;
    const auto written = params->encode(!is_server, room);
    if (!written || TransportParams::decode({room.data(), *written}, is_server) != params)
      std::abort();
  }
  return 0;
}
