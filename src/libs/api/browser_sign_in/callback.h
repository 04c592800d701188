// The link with which a browser comes back from an organisation's page: it carries a token, or how
// a renewed sign-in has ended.
//
//   com.quorvane.vayl://acme.access.quorvane.example/auth?token=...
//   com.quorvane.vayl://acme.access.quorvane.example/...?reauth_result=success

#pragma once

#include <expected>
#include <optional>
#include <string>
#include <string_view>

#include "secret/secret.h"
#include "url/url.h"

namespace browser_sign_in {

inline constexpr std::string_view callback_scheme = "com.quorvane.vayl";

// Any program can open such a link: whoever takes the token looks at the host.
class Callback {
 public:
  static std::expected<Callback, std::string> from_text(std::string_view link);

  const std::string& scheme() const { return url_.scheme(); }
  const std::optional<std::string>& host() const { return url_.host(); }
  std::optional<std::string> query_value(std::string_view key) const;
  std::optional<std::string> reauth_result() const { return query_value("reauth_result"); }
  // The token, or why the link has none.
  std::expected<secret::Text, std::string> token() const;

 private:
  explicit Callback(url::Url url) : url_(std::move(url)) {}
  url::Url url_;
};

// The link for logs, without the token.
std::string redact(std::string_view link);

}  // namespace browser_sign_in
