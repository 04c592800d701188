#include "vayl_dex/interfaces.h"

#include <algorithm>

#include "error/io_error.h"
#include "error/try.h"
#include "network_info/tunnel_interface.h"
#include "routing/links.h"
#include "routing/routes.h"

namespace vayl_dex {

namespace {

using Code = api_dex::CaptureError::Code;
using Links = std::vector<routing::Link>;

std::string shown(const DexCommandInterfaceArg& wanted) {
  return wanted.to_arg_value().value_or("all");
}

// The one with the preferred default route, of IPv4 if there is any.
std::optional<std::uint32_t> default_interface(const Links& links) {
  for (bool v6 : {false, true}) {
    auto routes = routing::default_routes(v6, links);
    if (routes && !routes->empty()) return routes->front().interface;
  }
  return std::nullopt;
}

bool is_wanted(const routing::Link& link, const DexCommandInterfaceArg& wanted,
               const Links& links) {
  if (const auto* index = std::get_if<dex_commands::InterfaceIndex>(&wanted))
    return link.index == index->index;
  const auto* name = std::get_if<dex_commands::InterfaceName>(&wanted);
  if (!name) return link.connected;
  if (name->name == "_default") return link.index == default_interface(links);
  return link.name == name->name;
}

bool is_tunnel(const DexCommandInterfaceArg& wanted) {
  const auto* name = std::get_if<dex_commands::InterfaceName>(&wanted);
  return name && name->name == "_tun";
}

}  // namespace

std::expected<std::vector<std::string>, api_dex::CaptureError> find_interfaces(
    const DexCommandInterfaceArg& wanted, bool for_root) {
  auto not_found = [&] {
    return std::unexpected(
        api_dex::CaptureError{.code = Code::InterfaceNotFound, .interface = shown(wanted)});
  };
  if (is_tunnel(wanted)) {
    auto tunnel = network_info::VaylTunnelInterface::find();
    if (!tunnel) return not_found();
    return std::vector{tunnel->name};
  }
  auto links = routing::links();
  if (!links) {
    return std::unexpected(api_dex::CaptureError{.code = Code::FailedToFetchInterfaceInfo,
                                                 .interface = shown(wanted),
                                                 .error = error::IoError(links.error()).to_text()});
  }
  std::vector<std::string> names;
  bool is_refused = false;
  for (const routing::Link& link : *links) {
    if (!is_wanted(link, wanted, *links)) continue;
    if (for_root || link.kind != routing::Link::loopback) {
      names.push_back(link.name);
    } else {
      is_refused = true;
    }
  }
  if (names.empty() && is_refused) {
    return std::unexpected(
        api_dex::CaptureError{.code = Code::FailedToStartCapture,
                              .interface = shown(wanted),
                              .error = "only root may capture the loopback interface"});
  }
  if (names.empty()) return not_found();
  return names;
}

}  // namespace vayl_dex
