// Any bytes must parse without harm, and what was read must survive being written.

#include <cstdlib>

#include "plist/plist.h"

extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
  auto list = plist::parse(std::string_view(data, size));
  if (!list) {
    if (list.error().message.empty()) std::abort();
    return 0;
  }
  list->view();
  auto xml = plist::to_xml(*list);
  if (!xml) return 0;
  auto again = plist::parse(*xml);
  if (!again || plist::to_xml(*again) != *xml) std::abort();
  return 0;
}
