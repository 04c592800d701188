// Reads the head of a response (RFC 9112, sections 4 to 6). No I/O.

#pragma once

#include <optional>
#include <string_view>

#include "http/message.h"
#include "http1/framing.h"
#include "http1/options.h"

namespace http1 {

struct ParsedResponse {
  http::ResponseHead head;
  Framing framing;
  bool keep_alive = false;
  bool is_upgrade = false;  // what follows is another protocol

  bool is_interim() const { return head.status.is_informational() && !is_upgrade; }
};

// The head that `bytes` begin with, in answer to `method`. Empty while more bytes are needed; what
// cannot become a head fails as soon as a line of it is whole, a wrong version at once.
http::Result<std::optional<ParsedResponse>> parse_response(std::string_view bytes,
                                                           const http::Method& method,
                                                           const Options& options);

// Whether a head may end in `bytes` behind the first `examined` ones. Saves parsing a head that
// trickles in again and again.
bool may_end_head(std::string_view bytes, std::size_t examined);

// Whole field lines and the empty line after them. Of a name that is repeated the last value holds.
error::Result<http::HeaderMap> parse_trailers(std::string_view bytes);

}  // namespace http1
