/*
 * Hands an address to the opener only if it parses and its scheme is http or https, or mailto for
 * support. Each launch decides first, and open_if() then opens or refuses.
 */
#include "host/url_launcher.h"

#include "events/log.h"
#include "url/url.h"

namespace host {

bool is_web_page(std::string_view text) {
  auto url = url::Url::from_text(text);
  return url && (url->scheme() == "https" || url->scheme() == "http");
}

async::Task<bool> UrlLauncher::launch(std::string url) {
  // Decided before the call, because `url` is moved from there.
  const bool is_allowed = is_web_page(url);
  return open_if(is_allowed, std::move(url));
}

async::Task<bool> UrlLauncher::launch_support(std::string url) {
  auto parsed = url::Url::from_text(url);
  const bool is_allowed = is_web_page(url) || (parsed && parsed->scheme() == "mailto");
  return open_if(is_allowed, std::move(url));
}

async::Task<bool> UrlLauncher::open_if(bool is_allowed, std::string url) {
  if (!is_allowed) {
    LOG_WARN("An address was not opened: it is no web page");
    co_return false;
  }
  co_return co_await opener_.open(std::move(url));
}

}  // namespace host
