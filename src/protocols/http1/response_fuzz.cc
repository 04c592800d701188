// Any bytes are a response or are refused, and a body does not depend on how it was cut up.

#include <cstdlib>

#include "http1/body_decoder.h"
#include "http1/response_parser.h"
#include "text/bytes.h"

namespace {

std::string decode(http1::Framing framing, http::Chunk bytes, std::size_t step) {
  http1::BodyDecoder decoder(framing, 100);
  std::string body;
  while (!bytes.empty() && !decoder.is_done()) {
    http::Chunk piece = bytes.first(std::min(step, bytes.size()));
    bytes = bytes.subspan(piece.size());
    while (!piece.empty() && !decoder.is_done()) {
      auto data = decoder.decode(piece);
      if (!data) return body + data.error().to_text();
      body += text::characters_of(*data);
    }
  }
  return body + (decoder.finish() ? "." : "?");
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
  if (size == 0) return 0;
  const bool is_lenient = data[0] & 1;
  const http1::Options options{.accept_spaces_after_header_name = is_lenient,
                               .accept_obsolete_line_folding = is_lenient,
                               .accept_extra_spaces_in_status_line = is_lenient,
                               .skip_invalid_header_lines = is_lenient};
  std::string_view bytes(data + 1, size - 1);
  http1::Framing framing{http1::Framing::Kind::chunked};
  if (auto parsed = http1::parse_response(bytes, {}, options); parsed && *parsed) {
    const std::size_t head_size = (*parsed)->head.head_size;
    if (!http1::may_end_head(bytes.substr(0, head_size), head_size - 1)) std::abort();
    auto shorter = http1::parse_response(bytes.substr(0, head_size - 1), {}, options);
    if (!shorter || *shorter) std::abort();
    framing = (*parsed)->framing;
    bytes.remove_prefix(head_size);
  }
  const http::Chunk body = text::bytes_of(bytes);
  if (decode(framing, body, 1) != decode(framing, body, size)) std::abort();
  return 0;
}
