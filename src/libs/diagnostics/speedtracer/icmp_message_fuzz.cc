/*
 * Runs both ICMP parsers on arbitrary bytes, with parse_answer in both versions; the results are
 * ignored.
 */
#include <cstddef>
#include <cstdint>

#include "speedtracer/icmp_message.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using namespace speedtracer;
  for (bool ipv6 : {false, true}) (void)parse_answer(ipv6, {data, size});
  (void)size_before_icmp({data, size});
  return 0;
}
