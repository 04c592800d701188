/*
 * Fetches a page over HTTP/3, once for each address family, and describes the answer with the
 * packet size that the path was found to carry. After the lookup and the loading of the TLS
 * configuration, each family opens its own connected UDP socket, sends the request, and then polls
 * the QUIC connection for the result of its path MTU discovery. A family can succeed, fail or be
 * absent, and the whole check succeeds when at least one succeeds.
 */
#include "connectivity_report/h3_quic.h"

#include <fmt/format.h>

#include <algorithm>

#include "async/blocking.h"
#include "async/oneshot.h"
#include "async/time.h"
#include "connectivity_report/h3_quic_report.h"
#include "error/try.h"
#include "events/log.h"
#include "http3/client.h"
#include "product/service_addresses.h"
#include "sockets/udp.h"
#include "text/quote.h"
#include "timing/duration.h"
#include "tls_utilities/tls.h"

namespace connectivity_report {

namespace {

using namespace std::chrono_literals;
using corvel_async::H3Controller;

// Two seconds here and twelve for each of two families, one after the other, add up to the 26 that
// the header promises.
constexpr async::Duration lookup_limit = 2s;
constexpr async::Duration family_limit = 12s;  // with discovery, which has the last five of them
constexpr async::Duration discovery_limit = 5s;
constexpr async::Duration poll_interval = 50ms;

// Hands the QUIC library the TLS context of our own configuration. It holds its own reference, so
// the context stays valid when the configuration is gone.
class ConnectCertificateHook final : public corvel_async::ConnectionHook {
 public:
  explicit ConnectCertificateHook(const tls::ClientConfig& config)
      : context_(bssl::UpRef(config.context())) {}

  error::Result<std::shared_ptr<SSL_CTX>> create_custom_ssl_context_builder() override {
    return context_;
  }

 private:
  std::shared_ptr<SSL_CTX> context_;
};

corvel_async::ConnectionParams create_client_params(const ip::SocketAddress& peer,
                                                    const tls::ClientConfig& config) {
  // The limits are for the UDP payload, so the headers come off: 1500 - 28 = 1472 bytes for IPv4
  // and 1500 - 48 = 1452 for IPv6. describe_pmtu adds the same headers back and compares with
  // 1500, so the two must agree.
  std::size_t payload = largest_packet - header_size(peer);
  return {.settings = {.verify_peer = true,
                       .max_idle_timeout = 5s,
                       .max_recv_udp_payload_size = payload,
                       .max_send_udp_payload_size = payload,
                       .enable_pmtud = true},
          .hook = std::make_shared<ConnectCertificateHook>(config)};
}

// Asks the connection until it knows.
async::Task<std::optional<std::size_t>> pmtu(H3Controller controller) {
  using Answer = std::optional<std::size_t>;
  // The time is checked only at the start of a round, and a round may wait 50 ms for its answer
  // and sleep another 50, so the end can come about a tenth of a second late.
  for (auto start = async::now(); async::now() - start < discovery_limit;) {
    // Each round has its own channel, since an answer that comes after the wait was given up must
    // not be taken for that of a later round.
    auto [reply, answer] = async::oneshot<Answer>();
    // The connection's state is read by a function that is sent to it and replies through the
    // channel. False means that it can no longer be sent there, so asking again would be useless.
    bool was_sent =
        controller.run_on_connection([sender = std::move(reply)](corvel::Connection& quic) mutable {
          sender.send(quic.active_path_stats().and_then(
              [](const auto& path) { return path.settled_pmtu; }));
        });
    if (!was_sent) {
      LOG_WARN("Failed to send QUIC command for PMTU retrieval").with("err", "channel closed");
      co_return std::nullopt;
    }
    // Three layers: no value when the 50 ms ran out, then an error when the sender went away
    // without a reply, and then an empty answer while the size has not settled. Only the middle
    // one ends the polling as a failure.
    auto received = co_await async::timeout(poll_interval, answer.receive());
    if (received && !*received) {
      LOG_ERROR("Failed to retrieve PMTU due to receive error").with("err", "channel closed");
      co_return std::nullopt;
    }
    if (received && **received) {
      LOG_DEBUG("PMTU discovered: {} bytes", ***received);
      co_return **received;
    }
    // Reached when the answer was late or there is no size yet.
    co_await async::sleep(poll_interval);
  }
  LOG_WARN("PMTU discovery timed out after {}", timing::duration_text(discovery_limit));
  // No size is not an error: the report is still made and says that discovery did not complete.
  co_return std::nullopt;
}

async::Task<error::Result<std::string>> do_h3_quic_connection_inner(ip::SocketAddress peer,
                                                                    std::string host,
                                                                    std::string url,
                                                                    tls::ClientConfig config) {
  auto socket = CO_TRY(async::UdpSocket::open(peer.address));
  CO_TRY(socket.connect(peer));
  // If packets may be split on the way, large ones arrive even where the path is narrower. The
  // check goes on regardless, and the error is passed to describe_pmtu so that the reader is
  // warned.
  auto dont_fragment = sockets::set_no_fragment(socket);
  if (!dont_fragment) {
    LOG_WARN("Could not set don't-fragment; PMTU may be overstated")
        .with("err", error::IoError(dont_fragment.error()));
  }
  auto connection = co_await http3::Connection::connect(std::move(socket), host,
                                                        create_client_params(peer, config));
  if (!connection)
    co_return std::unexpected("Could not connect with config: " + connection.error().to_text());

  auto request = CO_TRY(http::Request::create({}, url));
  auto response = CO_TRY(co_await connection->sender().send_request(std::move(request)),
                         "Failed to send request");
  // Asked only after the response has come, so a failed request ends the check without spending
  // the five seconds of discovery.
  auto discovered = co_await pmtu(connection->controller());
  co_return co_await report_h3_quic_results(
      peer, connection->quic().local_addr, std::move(response),
      describe_pmtu(peer, discovered, dont_fragment ? std::error_code() : dont_fragment.error()));
}

using Outcome = std::optional<error::Result<std::string>>;  // nothing: the host has no such address

// Only the first address of the family is tried. Nothing is returned when the host has none, which
// combine() tells apart from an error. Running out of time is an error, and the limit covers
// everything from opening the socket to the first piece of the body.
async::Task<Outcome> check_family(std::vector<ip::SocketAddress> addresses, bool v6,
                                  std::string host, std::string url, tls::ClientConfig config) {
  auto first = std::ranges::find(addresses, v6, [](const auto& a) { return a.address.is_v6(); });
  if (first == addresses.end()) co_return std::nullopt;
  auto outcome = co_await async::timeout(
      family_limit, do_h3_quic_connection_inner(*first, std::move(host), std::move(url), config));
  if (!outcome) co_return std::unexpected("deadline has elapsed");
  co_return *std::move(outcome);
}

// In quotes, with its line feeds and tabs as they are.
std::string in_quotes(std::string_view text) {
  std::string quoted = text::quoted(text);
  std::string shown;
  for (std::size_t i = 0; i < quoted.size(); ++i) {
    if (quoted[i] != '\\') {
      shown += quoted[i];
      continue;
    }
    // The escape is read as a pair. Otherwise a backslash followed by the letter n in the text,
    // quoted as two backslashes and an n, would have its second backslash taken for the start of a
    // line feed.
    char escaped = quoted[++i];
    if (escaped == 'n') {
      shown += '\n';
    } else if (escaped == 't') {
      shown += '\t';
    } else {
      shown += {'\\', escaped};
    }
  }
  return shown;
}

// A family without an address shows as a pair of empty quotes and not as an error.
std::string shown(const Outcome& outcome) {
  if (!outcome) return in_quotes("");
  return *outcome ? in_quotes(**outcome) : "Error: " + in_quotes(outcome->error().to_debug());
}

// One working family is enough, and the other is then shown with its error or as empty. Past that
// return no outcome holds a value, so each one that is present can be asked for its error.
error::Result<std::string> combine(const Outcome& v4, const Outcome& v6) {
  bool works = (v4 && *v4) || (v6 && *v6);
  if (works) return "IPv4:\n" + shown(v4) + "\n\nIPv6:\n" + shown(v6);
  std::string failures = v4 && v6 ? "Failed to run both IPv4 and IPv6 checks:"
                                  : "Failed to run the only check that is possible:";
  if (v4) failures += "\nIPv4: " + v4->error().to_debug();
  if (v6) failures += "\nIPv6: " + v6->error().to_debug();
  return std::unexpected(std::move(failures));
}

}  // namespace

async::Task<error::Result<std::string>> do_h3_quic_connection(std::string url,
                                                              async::HostLookup lookup) {
  auto uri = CO_TRY(http::Uri::from_text(url));
  std::string host(uri.host());
  // A URL without a port is looked up with 443, the port of HTTPS.
  auto addresses = co_await async::timeout(lookup_limit, lookup(host, uri.port().value_or(443)));
  if (!addresses) co_return std::unexpected("deadline has elapsed");
  if (!*addresses) co_return std::unexpected((*addresses).error());

  // Loading the configuration blocks, so it is kept off the async threads. It is loaded once and
  // serves both families.
  auto config =
      CO_TRY(co_await async::blocking([] { return tls_utilities::platform_client_config(); }));
  auto v4 = co_await check_family(**addresses, false, host, url, config);
  auto v6 = co_await check_family(**addresses, true, host, url, config);
  co_return combine(v4, v6);
}

// Both outcomes become text, so the caller can join this with other checks and has no error to
// handle.
async::Task<std::string> do_h3_quic() {
  std::string url = fmt::format("https://{}/edge-cgi/l4-stats", product::http3_probe_host);
  auto outcome = co_await do_h3_quic_connection(url);
  co_return fmt::format(
      "Testing H3 QUIC connectivity to '{}' result: {}\n\n", url,
      outcome ? "Successful\n" + *outcome : "Failure\n\n" + outcome.error().message());
}

}  // namespace connectivity_report
