/*
 * Builds one text about what can be reached inside and outside the tunnel. The inside host is
 * resolved first, because its trace needs the addresses. Then both traces, the HTTP/3 check and
 * the MTU measurement run together, and their texts are put under headings in a fixed order. Each
 * step turns its failure into text, so that one broken path does not cost the reader the results
 * of the others.
 */
#include "connectivity_report/connectivity_report.h"

#include <fmt/format.h>

#include <algorithm>

#include "async/join.h"
#include "async/lookup.h"
#include "async/task_set.h"
#include "connectivity_report/h3_quic.h"
#include "connectivity_report/path_mtu.h"
#include "events/span.h"
#include "https_client/https_client.h"
#include "product/service_addresses.h"
#include "text/utf8.h"

namespace connectivity_report {

namespace {

using namespace std::chrono_literals;
using https_client::HttpClient;

constexpr async::Duration lookup_limit = 3s;
constexpr async::Duration request_limit = 3s;
constexpr async::Duration daemon_limit = 13s;
constexpr std::size_t longest_page = 64 << 10;

async::Task<std::string> perform_trace(std::string host, ip::SocketAddress address,
                                       std::string path) {
  // The client gets just the one address, so the result speaks for that address and not for
  // whichever of the host's addresses happens to answer.
  auto client = HttpClient::new_with_addresses(host, {address});
  std::string via = address.address.to_text();
  auto response = co_await client.request_builder({}, path).timeout(request_limit).send();
  if (!response) {
    co_return fmt::format("Error Tracing '{}' via {}:\n{}", host, via, response.error().to_text());
  }
  auto body = co_await response->bytes(longest_page);
  if (!body) co_return "Error Reading Trace Response";
  std::string text = fmt::format("Trace '{}' via {}:\n\t", response->url.to_text(), via);
  // The text so far ends in a tab and each line feed gets another, so a page "a=1\nb=2" is shown
  // as two indented lines.
  for (char c : text::lossy_utf8(*body)) {
    text += c;
    if (c == '\n') text += '\t';
  }
  co_return text;
}

async::Task<std::string> perform_traces(std::string host, ip::SocketAddress address) {
  auto [trace, statistics] =
      co_await async::join(perform_trace(host, address, "/edge-cgi/trace"),
                           perform_trace(host, address, "/edge-cgi/l4-stats"));
  co_return trace + "\n\n" + statistics;
}

// Takes the first IPv4 address and passes over IPv6 ones. A list that is empty or holds only IPv6
// gives the built-in address, so the result is never empty.
std::optional<ip::Address> search_target(const ConnectivityHost& host) {
  for (const ip::SocketAddress& candidate : host.addresses)
    if (!candidate.address.is_v6()) return candidate.address;
  return product::connectivity_check_address;
}

std::string mtu_unavailable(std::string_view reason) {
  return fmt::format("\tRound-trip MTU: not available ({})\n", reason);
}

std::string section(std::string_view title, std::string_view content) {
  return fmt::format("\n{}\n{}\n", heading(title), content);
}

std::string subsection(std::string_view title, std::string_view content) {
  // An empty string is padded with dashes to the length of the title, so "Inside Tunnel" gets 13
  // of them.
  return fmt::format("{}\n{:->{}}\n{}", title, "", title.size(), content);
}

}  // namespace

std::string heading(std::string_view title) {
  // The same padding gives a rule of 68 equals signs above and below the title, whatever its
  // length.
  return fmt::format("{0:=<68}\n{1}\n{0:=<68}\n", "", title);
}

ConnectivityHost inside_tunnel_host() {
  return {std::string(product::connectivity_check_host),
          {{product::connectivity_check_address, 0}}};
}

async::Task<Resolved> resolve_dns(ConnectivityHost host) {
  // A copy, since the host is moved into the result before the text beside it is put together.
  std::string name = host.name;
  auto found = co_await async::timeout(lookup_limit, async::lookup_host(name, 0));
  // Two layers: the outer one is empty when time ran out, the inner one holds the error of the
  // lookup itself. In both cases the host goes back with the addresses it came with, so a trace
  // can still try the built-in one.
  if (!found)
    co_return {std::move(host), "DNS Query for " + name + " timed out: deadline has elapsed"};
  if (!*found) {
    co_return {std::move(host), "Error resolving " + name + ": " + found->error().to_text()};
  }
  host.addresses = **found;
  std::string text = "Resolved '" + name + "' to:";
  for (const ip::SocketAddress& address : host.addresses) text += "\n\t- " + address.to_text();
  co_return {std::move(host), std::move(text)};
}

// Each address has its own task, so a slow one does not hold up the rest. A host without addresses
// gives an empty text, and a task that ends without a result adds only blank lines.
async::Task<std::string> do_trace(ConnectivityHost host) {
  async::TaskSet<std::string> traces;
  for (const ip::SocketAddress& address : host.addresses)
    traces.spawn("trace", perform_traces(host.name, address));
  std::string text;
  while (!traces.empty()) text += "\n\n" + (co_await traces.next()).outcome.value_or("");
  co_return text;
}

async::Task<std::string> round_trip_mtu_report() {
  auto resolved = co_await resolve_dns(inside_tunnel_host());
  co_return co_await do_round_trip_mtu(search_target(resolved.host));
}

// No connection and a failed request both end as a "not available" line with the reason, so the
// section about the MTU says something in either case.
async::Task<std::string> ask_for_round_trip_mtu(
    const vayl_ipc::IpcResult<vayl_ipc::AsyncIpcClient>* client) {
  if (!*client)
    co_return mtu_unavailable("no connection to the daemon: " + client->error().to_text());
  auto report = co_await (*client)->send(vayl_ipc::request::RoundTripMtu{}, daemon_limit);
  co_return report ? *std::move(report) : mtu_unavailable(report.error().to_text());
}

async::Task<std::string> connectivity_checks(ConnectivityTargets targets,
                                             async::Task<std::string> round_trip_mtu) {
  SPAN_INFO(span, "connectivity_checks");
  ConnectivityHost outside{std::string(product::edge_probe_host), {}};
  // The endpoint is traced along with the other outside addresses: two of them and an endpoint
  // make three traces. This must come before the loop that copies the list.
  if (targets.tunnel_endpoint) targets.outside_tunnel.push_back(*targets.tunnel_endpoint);
  for (const ip::Address& address : targets.outside_tunnel)
    outside.addresses.push_back({address, 0});

  // The lookup takes up to 3 seconds and the longest of the joined checks, the one over HTTP/3, up
  // to 26, which makes 29 together.
  auto [inside, dns] = co_await resolve_dns(inside_tunnel_host());
  auto [inside_trace, outside_trace, h3_quic, mtu] =
      co_await async::join(do_trace(std::move(inside)), do_trace(std::move(outside)), do_h3_quic(),
                           std::move(round_trip_mtu));

  std::string endpoint = targets.tunnel_endpoint ? targets.tunnel_endpoint->to_text() : "unknown";
  co_return section("Tunnel Endpoint", endpoint) +
      section("DNS Resolution", subsection("Inside Tunnel", dns)) +
      section("Trace Result", subsection("Inside Tunnel", inside_trace) + "\n\n" +
                                  subsection("Outside Tunnel", outside_trace)) +
      section("H3 Quic Connect", h3_quic) + section("Round-Trip MTU", mtu) + "\n";
}

}  // namespace connectivity_report
