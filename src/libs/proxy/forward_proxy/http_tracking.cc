#include "forward_proxy/http_tracking.h"

#include <algorithm>

#include "error/try.h"
#include "http/field_syntax.h"
#include "http1/response_parser.h"
#include "text/ascii.h"
#include "text/bytes.h"

namespace forward_proxy {
namespace {

constexpr auto npos = std::string_view::npos;
constexpr std::size_t largest_request_head = 256 * 1024;
constexpr std::size_t max_trailers = 1024;

// The proxy must not refuse what client and server agree on.
constexpr http1::Options lenient = {.max_headers = 1024,
                                    .accept_spaces_after_header_name = true,
                                    .accept_obsolete_line_folding = true,
                                    .accept_extra_spaces_in_status_line = true,
                                    .skip_invalid_header_lines = true};

// Also checks the beginning of an incomplete line, so that other protocols are told apart by their
// first bytes.
error::Result<> check_request_line(std::string_view line, bool is_whole) {
  std::size_t method_end = line.find(' ');
  if (method_end == 0 || !std::ranges::all_of(line.substr(0, method_end), http::is_token_character))
    return std::unexpected("invalid token");
  line = method_end == npos ? "" : line.substr(method_end + 1);

  std::size_t target_end = line.find(' ');
  auto is_control = [](unsigned char c) { return c < 0x20 || c == 0x7f; };
  if (target_end == 0 || std::ranges::any_of(line.substr(0, target_end), is_control))
    return std::unexpected("invalid token");
  line = target_end == npos ? "" : line.substr(target_end + 1);

  for (std::string_view version : {"HTTP/1.1", "HTTP/1.0"}) {
    if (is_whole ? version == line : version.starts_with(line)) return {};
  }
  return std::unexpected("invalid HTTP version");
}

std::string_view without_return(std::string_view line) {
  return line.substr(0, line.size() - line.ends_with('\r'));
}

// Takes the bytes of the body from the front.
error::IoResult<> skip_body(http1::BodyDecoder& body, std::string_view& bytes) {
  http::Chunk rest = text::bytes_of(bytes);
  while (!rest.empty() && !body.is_done()) TRY(body.decode(rest));
  bytes = text::characters_of(rest);
  return {};
}

}  // namespace

error::Result<> RequestHead::feed(std::string_view& bytes) {
  while (!bytes.empty() && !is_complete_) {
    std::size_t end = bytes.find('\n');
    std::size_t taken = end == npos ? bytes.size() : end + 1;
    if ((size_ += taken) > largest_request_head)
      return std::unexpected("message head is too large");
    line_ += bytes.substr(0, end);
    bytes.remove_prefix(taken);
    if (end == npos)
      return method_ ? error::Result<>() : check_request_line(without_return(line_), false);
    TRY(on_line(without_return(line_)));
    line_.clear();
  }
  return {};
}

error::Result<> RequestHead::on_line(std::string_view line) {
  if (line.empty()) {
    is_complete_ = method_.has_value();  // empty lines may come before a request
    return {};
  }
  if (method_) return on_header(line);
  TRY(check_request_line(line, true));
  method_ = TRY(http::Method::from_text(line.substr(0, line.find(' '))));
  return {};
}

error::Result<> RequestHead::on_header(std::string_view line) {
  if (++header_count_ > max_headers_) return std::unexpected("too many headers");
  std::size_t colon = line.find(':');
  std::string_view name = line.substr(0, colon);
  if (colon == npos || !http::is_token(name)) return std::unexpected("invalid header name");
  std::string_view value = http::trim_blanks(line.substr(colon + 1));
  if (!http::is_field_value(value)) return std::unexpected("invalid header value");

  if (!host_ && text::equal_ignoring_case(name, "host")) host_ = value;
  if (text::equal_ignoring_case(name, "content-length") ||
      text::equal_ignoring_case(name, "transfer-encoding")) {
    TRY(framing_headers_.append(name, value));
  }
  return {};
}

error::Result<http1::Framing> RequestHead::framing() const {
  using Kind = http1::Framing::Kind;
  if (const auto& codings = framing_headers_.values("transfer-encoding"); !codings.empty()) {
    if (!http::lists(http::list_items(codings.back().bytes()).back(), "chunked"))
      return std::unexpected("the last transfer coding is not chunked");
    return http1::Framing{Kind::chunked};
  }
  if (framing_headers_.empty()) return http1::Framing{};
  auto length = http::content_length(framing_headers_);
  if (!length) return std::unexpected("invalid content-length");
  return http1::Framing{Kind::length, *length};
}

error::Result<std::size_t> RequestTracker::feed(std::string_view bytes) {
  std::string_view rest = bytes;
  TRY(head_.feed(rest));
  if (!body_ && head_.is_complete()) {
    http1::Framing framing = TRY(head_.framing());
    body_.emplace(framing, max_trailers);
  }
  if (body_) TRY(skip_body(*body_, rest));
  return bytes.size() - rest.size();
}

void ResponseTracker::feed(std::string_view bytes, const http::Method& method) {
  if (state_ == State::ended) state_ = State::until_close;
  if (state_ != State::open) return;
  body_ ? feed_body(bytes) : feed_head(bytes, method);
}

void ResponseTracker::feed_head(std::string_view bytes, const http::Method& method) {
  std::size_t examined = head_.size();
  head_ += bytes;
  std::string_view rest = head_;
  while (!body_ && state_ == State::open && http1::may_end_head(rest, examined)) {
    auto parsed = http1::parse_response(rest, method, lenient);
    if (!parsed) state_ = State::until_close;
    if (!parsed || !*parsed) break;
    const http1::ParsedResponse& response = **parsed;
    rest.remove_prefix(response.head.head_size);
    examined = 0;
    if (response.is_upgrade) {
      state_ = State::upgraded;
    } else if (response.framing.kind == http1::Framing::Kind::until_close) {
      state_ = State::until_close;
    } else if (!response.is_interim()) {
      body_.emplace(response.framing, max_trailers);
      feed_body(rest);
    }
  }
  head_.erase(0, head_.size() - rest.size());
  if (!body_ && state_ == State::open && head_.size() > lenient.max_head_size)
    state_ = State::until_close;
}

void ResponseTracker::feed_body(std::string_view bytes) {
  if (!skip_body(*body_, bytes) || !bytes.empty()) {
    state_ = State::until_close;
  } else if (body_->is_done()) {
    state_ = State::ended;
  }
}

void ResponseTracker::on_closed() {
  if (state_ != State::upgraded) state_ = State::until_close;
}

}  // namespace forward_proxy
