#include "http1/response_parser.h"

#include <algorithm>
#include <limits>

#include "error/try.h"
#include "events/log.h"
#include "http/field_syntax.h"

namespace http1 {
namespace {

using Kind = http::Error::Kind;
constexpr auto npos = std::string_view::npos;
constexpr std::size_t longest_name = 65535;
constexpr std::uint64_t longest_body = std::numeric_limits<std::uint64_t>::max() - 2;

// Takes a line that ends with LF or CR LF.
std::optional<std::string_view> take_line(std::string_view& bytes) {
  const std::size_t end = bytes.find('\n');
  if (end == npos) return std::nullopt;
  std::string_view line = bytes.substr(0, end);
  bytes.remove_prefix(end + 1);
  if (line.ends_with('\r')) line.remove_suffix(1);
  return line;
}

void skip_spaces(std::string_view& text) {
  text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
}

bool may_begin_with_version(std::string_view bytes) {
  bytes = bytes.substr(0, 9);
  return std::string_view("HTTP/1.1 ").starts_with(bytes) ||
         std::string_view("HTTP/1.0 ").starts_with(bytes);
}

// `line` begins with a version and a space.
http::Result<> parse_status_line(std::string_view line, const Options& options,
                                 http::ResponseHead& head) {
  head.version = line[7] == '1' ? http::Version::http_1_1 : http::Version::http_1_0;
  line.remove_prefix(9);
  if (options.accept_extra_spaces_in_status_line) skip_spaces(line);
  const std::string_view digits = line.substr(0, line.find(' '));
  auto status = http::StatusCode::from_text(digits);
  if (!status || !http::is_field_value(line)) return std::unexpected(Kind::status);
  head.status = *status;

  std::string_view reason = line.substr(std::min(digits.size() + 1, line.size()));
  if (options.accept_extra_spaces_in_status_line) skip_spaces(reason);
  if (std::ranges::any_of(reason, [](unsigned char c) { return c >= 0x80; })) reason = "";
  if (reason != status->canonical_reason()) head.reason = reason;
  return {};
}

struct Field {
  std::string_view name;
  std::string_view value;
};

std::expected<Field, const char*> parse_field(std::string_view line, const Options& options) {
  const std::size_t colon = line.find(':');
  std::string_view name = line.substr(0, colon);
  if (options.accept_spaces_after_header_name)
    name = name.substr(0, name.find_last_not_of(" \t") + 1);
  if (colon == npos || !http::is_token(name)) return std::unexpected("invalid header name");
  const std::string_view value = line.substr(colon + 1);
  if (!http::is_field_value(value)) return std::unexpected("invalid header value");
  return Field{name, http::trim_blanks(value)};
}

// Takes the lines that continue `value`. False while the last of them is not whole.
http::Result<bool> unfold(std::string_view& bytes, std::string& value) {
  while (bytes.starts_with(' ') || bytes.starts_with('\t')) {
    auto line = take_line(bytes);
    if (!line) return false;
    if (!http::is_field_value(*line)) return std::unexpected(Kind::header_token);
    value.append(" ").append(http::trim_blanks(*line));
  }
  return true;
}

// False while the empty line is missing.
http::Result<bool> parse_fields(std::string_view& bytes, const Options& options,
                                http::ResponseHead& head) {
  std::size_t count = 0;
  while (auto line = take_line(bytes)) {
    if (line->empty()) return true;
    auto field = parse_field(*line, options);
    if (!field) {
      const bool is_harmless = !line->contains('\0') && !line->contains('\r');
      if (options.skip_invalid_header_lines && is_harmless) continue;
      return std::unexpected(Kind::header_token);
    }
    std::string unfolded;
    if (options.accept_obsolete_line_folding) {
      unfolded = field->value;
      if (!TRY(unfold(bytes, unfolded))) return false;
      field->value = http::trim_blanks(unfolded);
    }
    if (++count > options.max_headers || field->name.size() > longest_name ||
        !head.headers.append(field->name, field->value)) {
      return std::unexpected(Kind::too_large);
    }
    if (options.keep_header_case) head.spellings.emplace_back(field->name);
  }
  return false;
}

bool allows_keep_alive(const http::ResponseHead& head) {
  bool keep_alive = head.version == http::Version::http_1_1;
  for (const http::HeaderValue& value : head.headers.values("connection")) {
    keep_alive = keep_alive ? !http::lists(value.bytes(), "close")
                            : http::lists(value.bytes(), "keep-alive");
  }
  return keep_alive;
}

http::Result<Framing> framing_of(const http::ResponseHead& head) {
  if (const auto& codings = head.headers.values("transfer-encoding"); !codings.empty()) {
    if (head.version == http::Version::http_1_0)
      return std::unexpected(Kind::transfer_encoding_unexpected);
    const bool is_chunked = http::lists(http::list_items(codings.back().bytes()).back(), "chunked");
    return Framing{is_chunked ? Framing::Kind::chunked : Framing::Kind::until_close};
  }
  if (!head.headers.contains("content-length")) return Framing{Framing::Kind::until_close};
  auto length = http::content_length(head.headers);
  if (!length) return std::unexpected(Kind::content_length_invalid);
  if (*length > longest_body) {
    LOG_WARN("content-length bigger than maximum: {} > {}", *length, longest_body);
    return std::unexpected(Kind::too_large);
  }
  return Framing{Framing::Kind::length, *length};
}

}  // namespace

http::Result<std::optional<ParsedResponse>> parse_response(std::string_view bytes,
                                                           const http::Method& method,
                                                           const Options& options) {
  std::string_view rest = bytes;
  while (rest.starts_with('\n') || rest.starts_with("\r\n")) take_line(rest);
  if (rest == "\r") return std::nullopt;
  if (rest.starts_with('\r')) return std::unexpected(Kind::header_token);

  ParsedResponse parsed;
  http::ResponseHead& head = parsed.head;
  if (!may_begin_with_version(rest)) {
    if (!options.accept_http09_responses) return std::unexpected(Kind::version);
    head.version = http::Version::http_0_9;
    parsed.framing.kind = Framing::Kind::until_close;
    return parsed;
  }
  auto status_line = take_line(rest);
  if (!status_line) return std::nullopt;
  TRY(parse_status_line(*status_line, options, head));
  if (!TRY(parse_fields(rest, options, head))) return std::nullopt;
  head.head_size = bytes.size() - rest.size();

  parsed.is_upgrade = head.status == 101 || (method == http::Method::connect() &&
                                             head.status.is_success() && head.status != 204);
  parsed.keep_alive = !parsed.is_upgrade && allows_keep_alive(head);
  const bool has_no_body = parsed.is_upgrade || head.status.is_informational() ||
                           head.status == 204 || head.status == 304 ||
                           method == http::Method::head();
  if (!has_no_body) parsed.framing = TRY(framing_of(head));
  return parsed;
}

bool may_end_head(std::string_view bytes, std::size_t examined) {
  bytes.remove_prefix(examined < 2 ? 0 : examined - 2);
  return bytes.contains("\n\r\n") || bytes.contains("\n\n");
}

error::Result<http::HeaderMap> parse_trailers(std::string_view bytes) {
  http::HeaderMap trailers;
  while (auto line = take_line(bytes)) {
    if (line->empty()) return trailers;
    const Field field = TRY(parse_field(*line, {}));
    TRY(trailers.set(field.name, field.value));
  }
  return std::unexpected("Partial header");
}

}  // namespace http1
