#include "http1/body_decoder.h"

#include <algorithm>

#include "error/try.h"
#include "http1/response_parser.h"
#include "text/number.h"

namespace http1 {
namespace {

using error::IoKind;
// A size has 16 digits at most, but zeros may go before it and blanks may follow.
constexpr std::size_t size_line_limit = 64;
constexpr std::size_t extensions_limit = 16384;
constexpr std::size_t trailers_limit = 16384;

std::unexpected<error::IoError> failure(IoKind kind, error::Error cause) {
  return std::unexpected(error::IoError(kind, std::move(cause)));
}
auto invalid_input(const char* text) { return failure(IoKind::invalid_input, text); }
auto invalid_data(const char* text) { return failure(IoKind::invalid_data, text); }

}  // namespace

BodyDecoder::BodyDecoder(Framing framing, std::size_t max_headers)
    : kind_(framing.kind), max_headers_(max_headers), state_(State::data), left_(framing.length) {
  if (kind_ == Framing::Kind::chunked) state_ = State::start;
  if (framing.is_empty()) state_ = State::done;
}

error::IoResult<http::Chunk> BodyDecoder::decode(http::Chunk& input) {
  for (; !input.empty() && state_ != State::data && !is_done(); input = input.subspan(1))
    state_ = TRY(step(static_cast<char>(input.front())));
  if (state_ != State::data) return http::Chunk();
  if (kind_ == Framing::Kind::until_close) return std::exchange(input, {});

  const http::Chunk data = input.first(std::min<std::uint64_t>(input.size(), left_));
  input = input.subspan(data.size());
  left_ -= data.size();
  if (left_ == 0) state_ = kind_ == Framing::Kind::chunked ? State::data_cr : State::done;
  return data;
}

error::IoResult<> BodyDecoder::finish() {
  if (kind_ == Framing::Kind::until_close) state_ = State::done;
  if (is_done()) return {};
  return failure(IoKind::unexpected_end, state_ == State::data
                                             ? "end of file before message length reached"
                                             : "unexpected EOF during chunk size line");
}

BodyDecoder::Next BodyDecoder::step(char byte) {
  switch (state_) {
    case State::start:
    case State::size:
    case State::blanks:
      return in_size(byte);
    case State::extension:
      if (byte == '\r') return State::size_lf;
      if (byte == '\n') return invalid_data("invalid chunk extension contains newline");
      if (++extension_size_ >= extensions_limit) return invalid_data("chunk extensions over limit");
      return state_;
    case State::size_lf:
      if (byte != '\n') return invalid_input("Invalid chunk size LF");
      return left_ > 0 ? State::data : State::end_cr;
    case State::data_cr:
      if (byte != '\r') return invalid_input("Invalid chunk body CR");
      return State::data_lf;
    case State::data_lf:
      if (byte != '\n') return invalid_input("Invalid chunk body LF");
      return State::start;
    default:
      return in_trailers(byte);
  }
}

BodyDecoder::Next BodyDecoder::in_size(char byte) {
  if (state_ == State::start) size_line_length_ = 0;
  if (++size_line_length_ > size_line_limit) return invalid_data("chunk size line over limit");
  if (auto digit = text::parse_natural({&byte, 1}, 16); digit && state_ != State::blanks) {
    if (left_ >> 60 != 0) return invalid_data("invalid chunk size: overflow");
    left_ = left_ * 16 + *digit;
    return State::size;
  }
  if (state_ == State::start) return invalid_input("Invalid chunk size line: missing size digit");
  if (byte == ' ' || byte == '\t') return State::blanks;
  if (byte == ';') return State::extension;
  if (byte == '\r') return State::size_lf;
  return invalid_input(state_ == State::size ? "Invalid chunk size line: Invalid Size"
                                             : "Invalid chunk size linear white space");
}

BodyDecoder::Next BodyDecoder::in_trailers(char byte) {
  trailer_lines_ += byte;
  if (trailer_lines_.size() >= trailers_limit)
    return invalid_data("chunk trailers bytes over limit");
  switch (state_) {
    case State::end_cr:
      return byte == '\r' ? State::end_lf : State::trailer;
    case State::trailer:
      return byte == '\r' ? State::trailer_lf : State::trailer;
    case State::trailer_lf:
      if (byte != '\n') return invalid_input("Invalid trailer end LF");
      if (++trailer_count_ >= max_headers_) return invalid_data("chunk trailers count overflow");
      return State::end_cr;
    default:
      if (byte != '\n') return invalid_input("Invalid chunk end LF");
      return end_trailers();
  }
}

BodyDecoder::Next BodyDecoder::end_trailers() {
  auto trailers = parse_trailers(trailer_lines_);
  if (!trailers) return failure(IoKind::invalid_input, trailers.error());
  trailers_ = *std::move(trailers);
  return State::done;
}

}  // namespace http1
