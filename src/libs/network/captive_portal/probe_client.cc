#include "captive_portal/probe_client.h"

#include <algorithm>

#include "async/lookup.h"
#include "async/task_set.h"
#include "error/try.h"
#include "events/log.h"
#include "http1/connection.h"
#include "platform/socket_options.h"
#include "product/service_addresses.h"
#include "text/enum_table.h"
#include "tls/stream.h"

namespace captive_portal {
namespace {

using Addresses = std::vector<ip::SocketAddress>;
using Stream = std::unique_ptr<async::ByteStream>;

constexpr const char* log_target = "captive_portal::probe";
constexpr int attempts_per_family = 4;
constexpr std::size_t largest_body = 256 * 1024;

struct Wording {
  std::string_view name, text;
};
constexpr text::EnumTable<ProbeError::Kind, Wording> error_kinds{{
    {"NoAddresses", "no addresses to connect to"},
    {"Protect", "unable to protect the probe socket"},
    {"Bind", "unable to bind the probe socket"},
    {"Connect", "unable to connect"},
    {"ServerName", "invalid TLS server name"},
    {"Tls", "TLS handshake failed"},
    {"Request", "HTTP request failed"},
    {"Http", "unable to build the request"},
    {"Timeout", "the request timed out"},
}};

template <class T, class E>
ProbeResult<T> failing_as(ProbeError::Kind kind, std::expected<T, E> result) {
  if (!result) return std::unexpected(ProbeError{kind, error::Error(std::move(result).error())});
  if constexpr (std::is_void_v<T>) {
    return {};
  } else {
    return *std::move(result);
  }
}

template <class T>
ProbeResult<T> in_time(std::expected<T, async::TimedOut> step) {
  if (!step) return std::unexpected(ProbeError{ProbeError::Timeout});
  return *std::move(step);
}

// The name in a host's text, and its port. What is no plain authority is all name.
std::pair<std::string, std::uint16_t> name_and_port(const std::string& host,
                                                    std::uint16_t default_port) {
  auto uri = http::Uri::from_text(host);
  if (ip::Address::from_text(host) || host.contains('@') || !uri || uri->authority() != host ||
      (!uri->port() && uri->host() != host)) {
    return {host, default_port};
  }
  std::string_view name = uri->host();
  if (name.starts_with('[')) name = name.substr(1, name.size() - 2);
  return {std::string(name), uri->port().value_or(default_port)};
}

async::Task<ProbeResult<async::TcpStream>> connect_one(ip::SocketAddress address,
                                                       async::TcpSocket socket) {
  auto stream = co_await std::move(socket).connect(address);
  if (!stream) {
    LOG_DEBUG_TO(log_target, "Probe connection failed")
        .with("addr", address)
        .with("error", stream.error());
  }
  co_return failing_as(ProbeError::Connect, std::move(stream));
}

std::expected<http::Request, http::SyntaxError> build(const ProbeRequest& probe) {
  auto request = TRY(http::Request::create(probe.method, probe.target));
  TRY(request.headers.append("host", probe.host));
  TRY(request.headers.append("accept", "*/*"));
  TRY(request.headers.append("connection", "close"));
  return request;
}

// The head is an answer by itself, so trouble with the body fails nothing.
async::Task<std::string> read_body(http::Body body, async::Instant deadline) {
  auto read = co_await async::timeout_at(deadline, body.read_to_end(largest_body));
  if (read && *read) co_return **std::move(read);
  if (read) {
    LOG_DEBUG_TO(log_target, "Probe response body could not be read").with("error", read->error());
  } else {
    LOG_DEBUG_TO(log_target, "Probe response body did not arrive in time");
  }
  co_return "";
}

async::Task<ProbeResult<ProbeResponse>> exchange(Stream stream, ProbeRequest probe,
                                                 async::Instant deadline) {
  auto request = CO_TRY(failing_as(ProbeError::Http, build(probe)));
  http1::Connection connection(std::move(stream));
  auto sent =
      CO_TRY(in_time(co_await async::timeout_at(deadline, connection.send(std::move(request)))));
  auto response = CO_TRY(failing_as(ProbeError::Request, std::move(sent)));
  std::string body;
  if (!probe.skip_body) body = co_await read_body(std::move(response.body), deadline);
  co_return ProbeResponse{response.status, std::move(response.headers), std::move(body)};
}

}  // namespace

std::string ProbeError::to_text() const {
  return std::string(error_kinds[kind].text) + (source ? ": " + source->to_text() : "");
}

std::string ProbeError::to_debug() const {
  return std::string(error_kinds[kind].name) + (source ? "(" + source->to_text() + ")" : "");
}

ProbeClient::ProbeClient(SocketSetup setup) : setup_(std::move(setup)) {
  if (const auto* sockets = std::get_if<Protected>(&setup_))
    resolver_ = dns_resolver::ProbeResolver::create(sockets->dns_servers, sockets->protect);
}

async::Task<error::IoResult<Addresses>> ProbeClient::resolve(std::string host, KnownAddresses known,
                                                             std::uint16_t default_port) const {
  auto [name, port] = name_and_port(host, default_port);
  if (auto literal = ip::Address::from_text(name); !known && literal) known = {{*literal}};
  if (!known && std::holds_alternative<Protected>(setup_))
    known = CO_TRY(co_await resolve_protected(name));
  if (!known) {
    auto found = co_await async::lookup_host(name, port);
    if (!found) co_return std::unexpected(error::IoError(error::IoKind::other, found.error()));
    co_return *std::move(found);
  }
  Addresses addresses;
  for (const ip::Address& address : *known) addresses.push_back({address, port});
  co_return addresses;
}

async::Task<error::IoResult<std::vector<ip::Address>>> ProbeClient::resolve_protected(
    std::string name) const {
  if (resolver_) co_return co_await resolver_->lookup(name);
  if (std::ranges::count(product::portal_probe_hosts, name) != 0) {
    co_return std::vector(product::portal_probe_addresses.begin(),
                          product::portal_probe_addresses.end());
  }
  co_return std::unexpected(
      error::IoError(error::IoKind::other, "no DNS servers to resolve " + name + " with"));
}

ProbeResult<> ProbeClient::prepare(async::TcpSocket& socket) const {
  int descriptor = socket.descriptor().get();
  if (const auto* sockets = std::get_if<Protected>(&setup_))
    return failing_as(ProbeError::Protect, sockets->protect(descriptor));
  if (const auto* bound = std::get_if<Bound>(&setup_)) {
    TRY(failing_as(ProbeError::Bind, socket.bind({bound->address, 0})));
    return failing_as(ProbeError::Bind,
                      platform::bind_to_interface_of(descriptor, bound->address.bytes()));
  }
  return {};
}

async::Task<ProbeResult<async::TcpStream>> ProbeClient::connect(Addresses addresses) const {
  const auto* bound = std::get_if<Bound>(&setup_);
  std::vector<async::Task<ProbeResult<async::TcpStream>>> prepared;
  int taken_v4 = 0, taken_v6 = 0;
  for (const ip::SocketAddress& remote : addresses) {
    bool is_v4 = remote.address.is_v4();
    if (bound && bound->address.is_v4() != is_v4) continue;
    if (++(is_v4 ? taken_v4 : taken_v6) > attempts_per_family) continue;
    auto socket = CO_TRY(failing_as(ProbeError::Connect, async::TcpSocket::open(remote.address)));
    CO_TRY(prepare(socket));
    prepared.push_back(connect_one(remote, std::move(socket)));
  }

  async::TaskSet<ProbeResult<async::TcpStream>> attempts;
  for (auto& attempt : prepared) attempts.spawn("probe connection", std::move(attempt));
  ProbeError last{ProbeError::NoAddresses};
  while (!attempts.empty()) {
    auto ended = (co_await attempts.next()).outcome;
    if (ended && *ended) co_return *std::move(ended);
    last = ended ? ended->error() : ProbeError{ProbeError::Connect, ended.error()};
  }
  co_return std::unexpected(last);
}

async::Task<ProbeResult<ProbeResponse>> ProbeClient::request(ProbeRequest probe) const {
  async::Instant deadline = async::after(probe.time_limit);
  std::optional<tls::ServerName> server;
  if (probe.tls)
    server = CO_TRY(failing_as(ProbeError::ServerName, tls::ServerName::from_text(probe.host)));

  auto connected = CO_TRY(in_time(co_await async::timeout_at(deadline, connect(probe.addresses))));
  Stream stream = std::make_unique<async::TcpStream>(CO_TRY(std::move(connected)));
  if (server) {
    auto shaken = CO_TRY(in_time(co_await async::timeout_at(
        deadline, tls::Stream::connect(*probe.tls, *server, std::move(stream)))));
    stream = std::make_unique<tls::Stream>(CO_TRY(failing_as(ProbeError::Tls, std::move(shaken))));
  }
  co_return co_await exchange(std::move(stream), std::move(probe), deadline);
}

}  // namespace captive_portal
