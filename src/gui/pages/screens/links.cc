#include "screens/links.h"

#include "async/spawn.h"
#include "host/url_launcher.h"
#include "product/service_addresses.h"

namespace screens {

namespace {

async::Task<> launch(host::Opener* opener, std::string url) {
  host::UrlLauncher launcher(*opener);
  std::ignore = co_await launcher.launch(std::move(url));
}

}  // namespace

void open_link(host::Host& host, std::string url) {
  async::spawn_local("opening a page", launch(&host.opener, std::move(url))).detach();
}

std::string help_link(std::string_view path) {
  return "https://" + std::string(product::help_link_host) + std::string(path);
}

}  // namespace screens
