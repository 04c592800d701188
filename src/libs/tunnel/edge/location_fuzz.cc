// The trace page comes from whoever answers for the edge, perhaps a captive portal.

#include "edge/location.h"

extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
  if (auto trace = edge::TraceResult::from_page({data, size})) {
    edge::MetalInfo::colo_airport_name(trace->colo);
    if (auto info = edge::MetalInfo::from_trace(*std::move(trace))) info->colo_display_name();
  }
  return 0;
}
