// Any bytes must parse without harm, and what was read must survive being written.

#include <cstdlib>

#include "json/value.h"

extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
  auto value = json::Value::parse({data, size});
  if (!value) {
    if (value.error().line == 0) std::abort();
    return 0;
  }
  for (auto layout : {json::Layout::compact, json::Layout::pretty}) {
    auto again = json::Value::parse(value->to_json(layout));
    if (!again || !(*again == *value)) std::abort();
  }
  return 0;
}
