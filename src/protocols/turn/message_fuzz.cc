// A TURN server's datagrams, or those of whoever pretends to be one, must be read without harm.

#include <tuple>

#include "turn/message.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  auto message = turn::Message::read({data, size});
  if (!message) return 0;
  using turn::Attribute;
  for (auto attribute : {Attribute::data, Attribute::xor_relayed_address, Attribute::nonce}) {
    std::ignore = std::tuple(message->find_text(attribute), message->find_address(attribute));
  }
  std::ignore = std::tuple(message->error_code(), message->is_signed_with(secret::Bytes(16)));
  return 0;
}
