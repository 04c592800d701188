#include "http/uri.h"

#include <algorithm>

#include "text/ascii.h"
#include "text/number.h"

namespace http {
namespace {

constexpr std::size_t longest_uri = 65534;
constexpr std::size_t longest_scheme = 64;
constexpr int most_colons = 8;  // an IPv6 address and a port

bool is_scheme_character(char c) {
  return text::is_alphanumeric(c) || std::string_view("+-.~").contains(c);
}
bool is_authority_character(char c) {
  return text::is_alphanumeric(c) || std::string_view("!$&'()*+,-.;=_~").contains(c);
}
bool is_visible(char c) { return c > ' ' && c <= '~'; }
bool is_path_character(char c) { return is_visible(c) && !std::string_view("#<>?`").contains(c); }
bool is_query_character(char c) { return is_visible(c) && !std::string_view("\"#<>").contains(c); }

// The scheme that "://" follows. There is none in a text that begins with something else.
std::expected<std::string_view, SyntaxError> find_scheme(std::string_view text) {
  auto end = std::ranges::find_if_not(text, is_scheme_character);
  std::string_view scheme(text.begin(), end);
  if (!text.substr(scheme.size()).starts_with("://")) return "";
  if (scheme.empty()) return std::unexpected(SyntaxError::uri_scheme);
  if (scheme.size() > longest_scheme) return std::unexpected(SyntaxError::uri_scheme_too_long);
  return scheme;
}

// The authority that `text` begins with.
std::expected<std::string_view, SyntaxError> find_authority(std::string_view text) {
  int colons = 0;
  bool has_percent = false;
  bool is_opened = false;
  bool is_closed = false;
  std::size_t end = 0;
  for (; end < text.size(); ++end) {
    const char c = text[end];
    if (c == '/' || c == '?' || c == '#') break;
    if (c == ':') {
      if (++colons > most_colons) return std::unexpected(SyntaxError::uri_authority);
    } else if (c == '[') {
      if (has_percent || is_opened) return std::unexpected(SyntaxError::uri_authority);
      is_opened = true;
    } else if (c == ']') {
      if (!is_opened || is_closed) return std::unexpected(SyntaxError::uri_authority);
      is_closed = true;
      colons = 0;
      has_percent = false;
    } else if (c == '@') {  // what came before was the user
      colons = 0;
      has_percent = false;
    } else if (c == '%') {
      has_percent = true;
    } else if (!is_authority_character(c)) {
      return std::unexpected(SyntaxError::uri_character);
    }
  }
  std::string_view authority = text.substr(0, end);
  if (is_opened != is_closed || colons > 1 || has_percent || authority.ends_with('@')) {
    return std::unexpected(SyntaxError::uri_authority);
  }
  return authority;
}

}  // namespace

std::expected<Uri, SyntaxError> Uri::from_text(std::string_view text) {
  if (text.size() > longest_uri) return std::unexpected(SyntaxError::uri_too_long);
  if (text.empty()) return std::unexpected(SyntaxError::uri_empty);

  Uri uri;
  uri.text_.clear();
  if (text != "*" && !text.starts_with('/')) {
    auto scheme = find_scheme(text);
    if (!scheme) return std::unexpected(scheme.error());
    std::size_t start = scheme->empty() ? 0 : scheme->size() + 3;
    auto authority = find_authority(text.substr(start));
    if (!authority) return std::unexpected(authority.error());

    if (scheme->empty()) {
      if (authority->size() < text.size()) return std::unexpected(SyntaxError::uri_format);
    } else {
      if (authority->empty()) return std::unexpected(SyntaxError::uri_format);
      uri.text_ = *scheme;
      if (std::string lower = text::to_lower(*scheme); lower == "http" || lower == "https") {
        uri.text_ = std::move(lower);
      }
      uri.scheme_end_ = scheme->size();
      uri.text_ += "://";
    }
    uri.text_ += *authority;
    text.remove_prefix(start + authority->size());
  }
  uri.authority_end_ = uri.text_.size();
  if (uri.scheme_end_ > 0 && !text.starts_with('/')) uri.text_ += '/';
  if (auto error = uri.append_path(text)) return std::unexpected(*error);
  return uri;
}

std::optional<SyntaxError> Uri::append_path(std::string_view text) {
  const std::size_t path_size = std::min(text.find_first_of("?#"), text.size());
  const std::size_t fragment_begin = std::min(text.find('#'), text.size());
  std::string_view path = text.substr(0, path_size);
  std::string_view query = text.substr(path_size, fragment_begin - path_size);
  std::string_view fragment = text.substr(fragment_begin);
  if (!std::ranges::all_of(path, is_path_character) ||
      !std::ranges::all_of(query, is_query_character) ||
      !std::ranges::all_of(fragment, is_visible)) {
    return SyntaxError::uri_character;
  }
  text_ += path;
  path_end_ = text_.size();
  text_ += query;
  query_end_ = text_.size();
  if (fragment.size() > 1) text_ += fragment;
  return std::nullopt;
}

Uri Uri::without_scheme() const {
  Uri uri = *this;
  const std::size_t removed = authority_begin();
  uri.text_.erase(0, removed);
  uri.scheme_end_ = 0;
  for (std::size_t* end : {&uri.authority_end_, &uri.path_end_, &uri.query_end_}) *end -= removed;
  return uri;
}

std::string_view Uri::host() const {
  std::string_view host = host_and_port();
  return host.substr(0, host.starts_with('[') ? host.find(']') + 1 : host.find(':'));
}

std::optional<std::uint16_t> Uri::port() const {
  std::size_t colon = authority().rfind(':');
  if (colon == std::string_view::npos) return std::nullopt;
  std::string_view digits = authority().substr(colon + 1);
  if (digits.starts_with('+')) digits.remove_prefix(1);
  auto port = text::parse_natural(digits);
  if (!port || *port > 65535) return std::nullopt;
  return static_cast<std::uint16_t>(*port);
}

std::optional<std::string_view> Uri::query() const {
  if (path_end_ == query_end_) return std::nullopt;
  return part(path_end_ + 1, query_end_);
}

std::string_view Uri::fragment() const {
  return query_end_ == text_.size() ? "" : part(query_end_ + 1, text_.size());
}

std::string Uri::to_debug() const {
  std::string text = text_;
  if (query()) text.replace(path_end_ + 1, query_end_ - path_end_ - 1, "REDACTED");
  if (!user().empty()) text.replace(authority_begin(), user().size(), "REDACTED@");
  return text;
}

bool Uri::operator==(const Uri& other) const {
  return authority_end_ == other.authority_end_ && scheme_end_ == other.scheme_end_ &&
         user() == other.user() &&
         text::equal_ignoring_case(part(0, authority_end_), other.part(0, authority_end_)) &&
         path_and_query() == other.path_and_query();
}

}  // namespace http

std::size_t std::hash<http::Uri>::operator()(const http::Uri& uri) const noexcept {
  const std::string_view whole = uri.to_text();
  return std::hash<std::string>()(text::to_lower(whole.substr(0, whole.find('#'))));
}
