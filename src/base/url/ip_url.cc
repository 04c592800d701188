/*
 * Admits a URL as an IpUrl if its host is an address, and otherwise says in words why not;
 * from_text parses first and leaves that decision to from_url.
 */
#include "url/ip_url.h"

namespace url {

std::expected<IpUrl, std::string> IpUrl::from_url(url::Url url) {
  if (auto domain = url.domain()) {
    return std::unexpected("URL host must be an IP address, but a domain was provided: " +
                           std::string(*domain));
  }
  // Neither a domain nor an address means no host, as in mailto:me, or an empty one.
  if (!url.address()) return std::unexpected("URL host is missing");
  return IpUrl(std::move(url));
}

std::expected<IpUrl, std::string> IpUrl::from_text(std::string_view text) {
  auto url = url::Url::from_text(text);
  if (!url) return std::unexpected(std::string(url::to_text(url.error())));
  return from_url(*std::move(url));
}

}  // namespace url
