#pragma once

#include <compare>
#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "ip/address.h"

namespace url {

enum class SyntaxError : std::uint8_t {
  no_scheme,
  no_host,
  host,
  address,
  port,
};
std::string_view to_text(SyntaxError error);

// An absolute URL, read as browsers do (the URL Standard): letter case, default ports, "..", and
// characters that need no escape do not make two URLs of one. Names of hosts must be ASCII.
// A request names its target as it was written instead: http/uri.h.
class Url {
 public:
  Url() = default;  // none yet: every part is empty
  static std::expected<Url, SyntaxError> from_text(std::string_view text);
  // Resolves a link on a page with this URL: another URL, //host/path, /path, path, ?query.
  std::expected<Url, SyntaxError> resolve(std::string_view reference) const;

  // Adds key=value to the query, in the encoding of HTML forms: "a b&" becomes a+b%26.
  void append_query(std::string_view key, std::string_view value);
  // Reads that encoding: the keys and values in their order.
  std::vector<std::pair<std::string, std::string>> query_pairs() const;
  void clear_query() { query_.reset(); }

  std::string to_text() const;

  const std::string& scheme() const { return scheme_; }
  const std::string& username() const { return username_; }
  const std::string& password() const { return password_; }
  // Brackets stand around an IPv6 address. Some schemes need no host.
  const std::optional<std::string>& host() const { return host_; }
  std::optional<ip::Address> address() const;                  // the host, if it is one
  std::optional<std::string_view> domain() const;              // the host, if it is a name
  std::optional<std::uint16_t> port() const { return port_; }  // unless it is the scheme's own
  std::optional<std::uint16_t> port_or_default() const;
  const std::string& path() const { return path_; }
  const std::optional<std::string>& query() const { return query_; }
  const std::optional<std::string>& fragment() const { return fragment_; }

  auto operator<=>(const Url&) const = default;

 private:
  friend class Parser;

  std::string scheme_;
  std::string username_;
  std::string password_;
  std::optional<std::string> host_;
  std::optional<std::uint16_t> port_;
  std::string path_;
  std::optional<std::string> query_;
  std::optional<std::string> fragment_;
};

}  // namespace url
