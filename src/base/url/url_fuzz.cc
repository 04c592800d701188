#include <cstdlib>

#include "url/url.h"

// A URL that was read and written reads as the same URL again.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  std::string_view text(reinterpret_cast<const char*>(data), size);
  if (auto url = url::Url::from_text(text)) {
    auto again = url::Url::from_text(url->to_text());
    if (!again || *again != *url) std::abort();
  }
  return 0;
}
