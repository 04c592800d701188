// Any bytes decode or are refused, and what they held survives our encoder, block after block.

#include <cstdlib>

#include "hpack/decoder.h"
#include "hpack/encoder.h"
#include "text/bytes.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  hpack::Decoder decoder;
  hpack::Encoder encoder;
  hpack::Decoder mirror;
  for (hpack::Decoder::Input input(data, size); !input.empty();) {
    if (input.size() % 7 == 0) encoder.set_max_table_size(input.back());
    decoder.begin_fragment();
    auto field = decoder.next(input);
    if (!field || !*field) break;

    std::string block;
    encoder.encode({&**field, 1}, {}, block);
    auto bytes = text::bytes_of(block);
    mirror.begin_fragment();
    if (mirror.next(bytes) != field || !bytes.empty()) std::abort();
  }
  return 0;
}
