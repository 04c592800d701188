// The body of a frame, as either process may get it from the other.

#include <cstdlib>

#include "extension_channel/messages.h"
#include "xpc/frame.h"

using namespace extension_channel;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  auto frame = xpc::decode_body({data, size});
  if (!frame) return 0;
  if (auto request = decode_request(frame->content)) {
    if (!decode_request(encode_request(*request))) std::abort();
  }
  if (auto report = decode_report(frame->content)) {
    if (!decode_report(encode_report(*report))) std::abort();
  }
  decode_start_attempt(frame->content);
  decode_teardown(frame->content);
  return 0;
}
