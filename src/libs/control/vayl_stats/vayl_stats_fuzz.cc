// The extension sends its statistics as JSON, and they are shown as they came.

#include "vayl_stats/vayl_stats.h"

extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
  auto stats = record::from_json<vayl_stats::VaylStats>({data, size});
  if (stats) stats->to_text();
  return 0;
}
