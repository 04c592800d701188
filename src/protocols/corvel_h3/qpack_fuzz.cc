// Headers that decode keep to the limit, and read the same after they were encoded again.

#include <cstdlib>

#include "corvel_h3/qpack.h"
#include "text/ascii.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using namespace corvel_h3;
  constexpr std::uint64_t limit = 2000;
  auto headers = qpack::decode({data, size}, limit);
  if (!headers) return 0;
  auto again = qpack::decode(qpack::encode(*headers), limit);
  std::uint64_t cost = 0;
  for (Header& header : *headers) {
    header.name = text::to_lower(header.name);
    cost += header.name.size() + header.value.size() + 32;
  }
  if (cost > limit || again != headers) std::abort();
  return 0;
}
