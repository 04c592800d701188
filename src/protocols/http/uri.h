#pragma once

#include <cstdint>
#include <expected>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "http/syntax_error.h"

namespace http {

// The target of a request, in one of three forms: https://host:443/path?query#fragment, the
// authority alone (host:443) or the path alone (/path?query, *). Path and query stay as they were
// written. For addresses that are compared or resolved there is url::Url.
class Uri {
 public:
  Uri() = default;  // the path "/"

  static std::expected<Uri, SyntaxError> from_text(std::string_view text);
  const std::string& to_text() const { return text_; }
  std::string to_debug() const;  // without user, password and query
  // As people write it: host/path. from_text() refuses such a text.
  Uri without_scheme() const;

  // Parts that are not there are empty.
  std::string_view scheme() const { return part(0, scheme_end_); }  // http, https in lower case
  std::string_view authority() const { return part(authority_begin(), authority_end_); }
  std::string_view host() const;  // an IPv6 address in brackets
  std::optional<std::uint16_t> port() const;
  std::string_view path() const { return part(authority_end_, path_end_); }
  std::optional<std::string_view> query() const;
  std::string_view fragment() const;

  // The parts that a request may tell the server: neither user and password nor the fragment.
  std::string_view host_and_port() const { return authority().substr(user().size()); }
  std::string_view path_and_query() const { return part(authority_end_, query_end_); }

  // Letter case does not count in the scheme and the host, and the fragment not at all.
  bool operator==(const Uri& other) const;

 private:
  std::string_view part(std::size_t begin, std::size_t end) const {
    return std::string_view(text_).substr(begin, end - begin);
  }
  std::size_t authority_begin() const { return scheme_end_ == 0 ? 0 : scheme_end_ + 3; }
  // Name and password with the "@" after them, which begin the authority.
  std::string_view user() const { return authority().substr(0, authority().rfind('@') + 1); }
  std::optional<SyntaxError> append_path(std::string_view text);

  std::string text_ = "/";
  std::size_t scheme_end_ = 0;
  std::size_t authority_end_ = 0;
  std::size_t path_end_ = 1;
  std::size_t query_end_ = 1;
};

}  // namespace http

template <>
struct std::hash<http::Uri> {
  std::size_t operator()(const http::Uri& uri) const noexcept;
};
