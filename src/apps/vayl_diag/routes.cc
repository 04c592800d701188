#include "vayl_diag/routes.h"

#include <fmt/format.h>

#include "async/join.h"
#include "async/semaphore.h"
#include "connectivity_report/connectivity_report.h"
#include "diagnostic_provider/command_report.h"
#include "product/service_addresses.h"

namespace vayl_diag {
namespace {

using async::Task;

std::string format_route_output(std::string_view label, std::string_view destination,
                                std::string_view text) {
  const std::string title = fmt::format("Route to {} ({})", label, destination);
  return fmt::format("\n{}{}\n", connectivity_report::heading(title), text);
}

// A split tunnel may have thousands of networks.
constexpr std::size_t most_commands = 16;

ip::Address first_host(const ip::Network& network) {
  const ip::Address first = network.masked().address();
  if (first.is_v6() || network.prefix() > 30) return first;
  const auto bytes = first.bytes();
  return ip::Address(bytes[0], bytes[1], bytes[2], bytes[3] | 1);
}

Task<std::string> route_section(async::Semaphore* commands, KeyRoutes::Address to) {
  const std::string address = to.address.to_text();
  diagnostic_provider::Command command{"/sbin/route", {"-v", "-n", "get"}};
  if (to.address.is_v6()) command.arguments.emplace_back("-inet6");
  command.arguments.push_back(address);
  const auto turn = co_await commands->acquire();
  co_return format_route_output(to.label, address, (co_await run(std::move(command))).to_text());
}

// All names are looked up at once: each takes its time where no resolver answers.
Task<std::string> route_section(async::Semaphore* commands, host_lookup::Resolvers resolvers,
                                KeyRoutes::Host to) {
  auto found = co_await host_lookup::lookup(to.name, std::move(resolvers));
  if (!found)
    co_return format_route_output(
        to.label, to.name,
        "The name has no address: " + std::string(text::of(found.error())) + '\n');
  co_return co_await route_section(commands, KeyRoutes::Address{to.label, found->front()});
}

}  // namespace

KeyRoutes::KeyRoutes() {
  addresses.push_back({"Quorvane DNS", product::doh_addresses.front()});
  for (const ip::Address& address : product::doh_addresses)
    addresses.push_back({"Gateway DNS", address});
}

void KeyRoutes::add(const settings::SplitConfig& split_tunnel) {
  const std::string word =
      split_tunnel.mode == settings::SplitConfig::Include ? "Included" : "Excluded";
  for (const auto& [network, description] : split_tunnel.ips)
    addresses.push_back({word + " ip " + network.to_text(), first_host(network)});
  for (const auto& [host, description] : split_tunnel.hosts)
    if (!host.contains('*')) hosts.push_back({word + " host " + host, host});
}

Task<std::string> generate_route_info(KeyRoutes routes, host_lookup::Resolvers resolvers) {
  async::Semaphore commands(most_commands);
  std::vector<Task<std::string>> sections;
  for (auto& address : routes.addresses)
    sections.push_back(route_section(&commands, std::move(address)));
  for (auto& host : routes.hosts)
    sections.push_back(route_section(&commands, resolvers, std::move(host)));
  std::string report;
  for (const std::string& section : co_await async::join_all(std::move(sections)))
    report += section;
  co_return report;
}

}  // namespace vayl_diag
