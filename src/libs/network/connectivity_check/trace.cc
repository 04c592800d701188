/*
 * Fetches the trace page of the edge over HTTPS and parses it. do_trace builds a client for the
 * one request, pins the host to the addresses given, and returns either the parsed page or the
 * cause of the failure. The two functions at the end choose the host and the time limit, log a
 * failure, and differ in how much of it they pass on.
 */
#include "connectivity_check/trace.h"

#include "dynamic_timeouts/dynamic_timeouts.h"
#include "error/try.h"
#include "events/log.h"
#include "events/span.h"
#include "http_client/client.h"
#include "product/service_addresses.h"
#include "text/utf8.h"
#include "tls_utilities/tls.h"

namespace connectivity_check {
namespace {

// A trace page has some hundred bytes. Whatever answers in its place may never stop.
constexpr std::size_t longest_page = 1 << 20;

http_client::Client check_client(const std::string& host, std::vector<ip::SocketAddress> sockets,
                                 const ConnectivityCheckMetadata& metadata) {
  http_client::Options options;
  options.tls = tls_utilities::actually_reasonable_config();
  options.offer_http2 = false;
  std::ignore = options.default_headers.append("user-agent", "Vayl for macOS");
  // The host keeps its name in the URL while the connection goes to these addresses.
  options.pinned[host] = std::move(sockets);
  // Without a value there is no proxy, and the client connects directly.
  options.socks5_proxy = metadata.proxy_local_addr;
  return http_client::Client(std::move(options));
}

async::Task<http_client::Result<std::string>> fetch(http_client::RequestBuilder request) {
  // Only a failed request returns here. The status is not looked at, so an error page is read like
  // any other, up to 1,048,576 bytes.
  auto response = CO_TRY(co_await std::move(request).send());
  co_return co_await response.bytes(longest_page);
}

}  // namespace

std::string ConnectivityCheckMetadata::to_debug() const {
  auto proxy = proxy_local_addr ? "Some(" + proxy_local_addr->to_text() + ")" : "None";
  return "ConnectivityCheckMetadata { proxy_local_addr: " + proxy + " }";
}

std::string TraceError::to_debug() const {
  if (const auto* error = http_error()) return "HttpClientError(" + error->to_text() + ")";
  // The variant has two alternatives and the other is ruled out above, so this get finds its own.
  return "ParseError(" + std::get<ParseError>(cause).reason + ")";
}

std::string TraceFailed::to_debug() const {
  if (kind == NetworkTraceOutsideTunnel) return "NetworkTraceOutsideTunnel";
  if (kind == Dns) return "Dns";
  // Only this kind prints its cause; without one the brackets stay empty.
  return "NetworkTraceInsideTunnel(" + (error ? error->to_debug() : "") + ")";
}

async::Duration check_timeout() {
  // Asked at each call, so a check started later can have another limit than one already running.
  return dynamic_timeouts::get(dynamic_timeouts::TimeoutKind::connectivity_check_trace);
}

async::Task<Traced> do_trace(std::vector<ip::Address> addresses, async::Duration timeout,
                             ConnectivityCheckMetadata metadata, std::string host) {
  std::vector<ip::SocketAddress> sockets;
  for (const ip::Address& address : addresses) sockets.push_back({address, 443});
  std::string base = "https://" + host;
  SPAN_INFO(span, "do_trace_inner")
      .with("host", host)
      .with("host_with_protocol", base)
      .with("timeout", timeout)
      .with("sockets", sockets)
      .with("con_check_meta", metadata);

  // The span above has to be given the sockets first, since they are moved away here.
  http_client::Client client = check_client(host, std::move(sockets), metadata);
  auto body = co_await fetch(client.get(base + "/edge-cgi/trace").timeout(timeout));
  if (!body) co_return std::unexpected(TraceError{std::move(body.error())});
  // Bytes that are not UTF-8 do not fail the trace at this point; what is left of the page is for
  // the parser to judge.
  std::string page = text::lossy_utf8(*body);
  LOG_DEBUG("{}", page);
  auto trace = edge::TraceResult::from_page(page);
  // The parser's reason becomes a ParseError, for which http_error() is null. That is how a caller
  // tells a wrong page from a failed request.
  if (!trace) co_return std::unexpected(TraceError{TraceError::ParseError{trace.error()}});
  co_return std::move(*trace);
}

async::Task<Traced> inside_tunnel_connectivity(std::vector<ip::Address> addresses,
                                               ConnectivityCheckMetadata metadata) {
  // The cause is returned whole, and the caller has to wrap it in a TraceFailed if it needs one.
  Traced trace = co_await do_trace(std::move(addresses), check_timeout(), metadata,
                                   std::string(product::connectivity_check_host));
  if (!trace) LOG_WARN("Tunnel trace failed").with("error", trace.error());
  co_return trace;
}

async::Task<Checked<edge::TraceResult>> outside_tunnel_connectivity(
    std::vector<ip::Address> addresses, ConnectivityCheckMetadata metadata) {
  Traced trace = co_await do_trace(std::move(addresses), check_timeout(), metadata,
                                   std::string(product::edge_probe_host));
  if (trace) co_return std::move(*trace);
  // The cause is logged here because the result below carries the kind alone.
  LOG_WARN("Network trace failed").with("error", trace.error());
  co_return std::unexpected(TraceFailed{TraceFailed::NetworkTraceOutsideTunnel});
}

}  // namespace connectivity_check
