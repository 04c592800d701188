// Any bytes must be read without harm, and what was read must survive being written.

#include <cstdlib>

#include "dns/message.h"

namespace {

void require(bool condition) {
  if (!condition) std::abort();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
  // to_text() escapes the bytes that from_text() would take for something else, so a name once
  // accepted must come back equal.
  if (auto name = dns::Name::from_text({data, size}))
    require(dns::Name::from_text(name->to_text()) == name);

  auto message = dns::Message::decode({data, size});
  if (!message) return 0;
  for (const dns::Record& record : message->answers) {
    require(dns::Name::from_text(record.name.to_text()) == record.name);
    std::ignore = std::tuple(record.address(), record.target(), record.soa(), record.texts(),
                             record.numbers());
  }
  // The small limit leads encode() into dropping records, the large one into writing long
  // messages.
  for (std::size_t limit : {dns::plain_datagram_size, dns::largest_message}) {
    auto bytes = message->encode(limit);
    require(bytes || bytes.error() == dns::WireError::too_large);
    if (!bytes) continue;
    auto again = dns::Message::decode(*bytes);
    require(again && bytes->size() <= limit);
    // Truncation empties the record lists, so such a message is not compared any further.
    // Additional records can be shed without any mark in the header, and are put back before the
    // comparison.
    if (again->header == message->header && !again->header.truncated) {
      if (again->additionals.empty()) again->additionals = message->additionals;
      require(again == message);
    }
  }
  return 0;
}
