// Reads and writes header blocks by the rules of HTTP/2 (RFC 9113, section 8).

#pragma once

#include <optional>

#include "hpack/decoder.h"
#include "hpack/encoder.h"
#include "http/message.h"

namespace http2 {

// The fields of a block that the peer has sent. One that breaks a rule is marked, and still gets
// all its fields: the decoder's table must stay in step with the peer's.
class HeaderBlock {
 public:
  void add(hpack::Field field, std::size_t max_list_size);
  bool has_pseudo_headers() const { return pseudo_headers_ != 0; }

  std::optional<http::StatusCode> status;
  http::HeaderMap headers;
  std::optional<std::string> method, scheme, authority, path, protocol;  // of a request
  bool is_malformed = false;
  bool is_over_size = false;  // fields were dropped

 private:
  void add_pseudo_header(hpack::Field field);

  std::size_t list_size_ = 0;
  unsigned pseudo_headers_ = 0;  // a bit for each that came
  bool has_regular_field_ = false;
};

// The server's reading of a block (section 8.3.1, RFC 8441). A failure is a stream error
// PROTOCOL_ERROR.
error::Result<http::RequestHead> decode_request(HeaderBlock block);

// Removes from a request what only HTTP/1 may carry.
void strip_connection_headers(http::HeaderMap& headers);

// HTTP/1 passes over blanks around a value; here they make a request malformed (section 8.2.1).
void trim_values(http::HeaderMap& headers);

void encode_request(const http::RequestHead& request, hpack::Encoder& encoder, std::string& out);

}  // namespace http2
