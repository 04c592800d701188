#pragma once

#include "url/url.h"

namespace url {

// A URL that needs no resolver: its host is an address.
class IpUrl {
 public:
  IpUrl() = default;
  static std::expected<IpUrl, std::string> from_url(url::Url url);
  static std::expected<IpUrl, std::string> from_text(std::string_view text);

  const url::Url& url() const { return url_; }
  ip::Address ip() const { return url_.address().value_or(ip::Address()); }
  std::string to_text() const { return url_.to_text(); }

  auto operator<=>(const IpUrl&) const = default;

 private:
  explicit IpUrl(url::Url url) : url_(std::move(url)) {}

  url::Url url_;
};

}  // namespace url
