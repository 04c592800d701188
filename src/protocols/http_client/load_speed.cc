// Loads one HTTP/2 connection as h2load does, and prints requests a second, megabytes a second and
// the most memory that it held, in megabytes.
//
//   http_client_load_speed THREADS URL REQUESTS AT_A_TIME [MEGABYTES_TO_UPLOAD]

#include <fmt/format.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/resource.h>

#include "async/runtime.h"
#include "async/task_set.h"
#include "async/tcp.h"
#include "async/time.h"
#include "error/try.h"
#include "http2/connection.h"
#include "platform/socket_options.h"
#include "tls/stream.h"

namespace {

using async::Task;

// Each fetcher gets a copy. The number of requests is for all fetchers together, and an upload of
// 0 megabytes means GET instead of POST.
struct Load {
  http::Uri uri;
  std::size_t requests;
  std::size_t at_a_time;
  std::size_t upload_megabytes;
};

// A body made of pieces of 100,000 bytes, ten to a megabyte: 3 megabytes are 30 pieces, or
// 3,000,000 bytes, which is what fetch_in_turn counts. An empty chunk marks the end.
class Zeros final : public http::BodySource {
 public:
  explicit Zeros(std::size_t megabytes) : left_(megabytes * 10) {}
  Task<http::Result<http::Chunk>> next() override {
    co_return left_-- > 0 ? http::Chunk(piece_) : http::Chunk();
  }

 private:
  std::size_t left_;
  std::vector<std::uint8_t> piece_ = std::vector<std::uint8_t>(100'000);
};

// The URL must hold an address, as nothing here looks up names.
Task<error::Result<http2::Connection>> connect(http::Uri uri) {
  const ip::SocketAddress address = CO_TRY(ip::SocketAddress::from_text(uri.authority()));
  auto tcp =
      std::make_unique<async::TcpStream>(CO_TRY(co_await async::TcpStream::connect(address)));
  // Without this, small frames could wait for the acknowledgement of earlier ones, and the figures
  // would show that delay.
  CO_TRY(platform::set_option(tcp->descriptor().get(), IPPROTO_TCP, TCP_NODELAY, 1));
  if (uri.scheme() == "http") co_return http2::Connection::start(std::move(tcp));

  // Like h2load, it does not look at the certificate.
  const tls::ClientConfig config{bssl::UniquePtr<SSL_CTX>(SSL_CTX_new(TLS_method()))};
  // Offers h2 alone, since the connection speaks nothing else.
  tls::Stream secured =
      CO_TRY(co_await tls::Stream::connect(config, *tls::ServerName::from_text(uri.host()),
                                           std::move(tcp), std::vector<std::string>(1, "h2")));
  co_return http2::Connection::start(std::make_unique<tls::Stream>(std::move(secured)));
}

// Returns the bytes of all bodies.
Task<error::Result<std::size_t>> fetch_in_turn(http2::Connection connection, Load load) {
  std::size_t bytes = 0;
  for (std::size_t i = 0; i < load.requests / load.at_a_time; ++i) {
    http::Request request;
    request.uri = load.uri;
    CO_TRY(request.headers.append("user-agent", "load"));
    if (load.upload_megabytes > 0) {
      request.method = http::Method::post();
      request.body = http::Body(std::make_unique<Zeros>(load.upload_megabytes));
      bytes += load.upload_megabytes * 1'000'000;
    }
    http::Response response = CO_TRY(co_await connection.send(std::move(request)));
    // Any other status ends the whole run, so the figures never mix in error pages. The loop below
    // stops at the first empty chunk.
    if (response.status != 200) co_return std::unexpected(response.status);
    while (const std::size_t size = CO_TRY(co_await response.body.next()).size()) bytes += size;
  }
  co_return bytes;
}

Task<error::Result<>> run(Load load) {
  // Taken before connecting, so the handshakes count in the time.
  const async::Instant start = async::now();
  const http2::Connection connection = CO_TRY(co_await connect(load.uri));
  async::TaskSet<error::Result<std::size_t>> fetchers;
  while (fetchers.size() < load.at_a_time)
    fetchers.spawn("fetcher", fetch_in_turn(connection, load));
  // Bytes in both directions, as the fetchers add uploads to what they read.
  double bytes = 0;
  while (!fetchers.empty())
    bytes += static_cast<double>(CO_TRY((co_await fetchers.next()).outcome.value()));

  const double seconds = std::chrono::duration<double>(async::now() - start).count();
  // The peak of the whole process. Linux gives it in kilobytes, hence the division by a thousand.
  rusage usage = {};
  getrusage(RUSAGE_SELF, &usage);
  fmt::print("{:.2f} {:.0f} {:.1f}\n", static_cast<double>(load.requests) / seconds,
             bytes / seconds / 1e6, static_cast<double>(usage.ru_maxrss) / 1e3);
  co_return {};
}

}  // namespace

// Exits with 2 if arguments are missing and with 1 if the load failed.
int main(int count, char** arguments) {
  if (count < 5) return 2;
  const Load load{http::Uri::from_text(arguments[2]).value(), std::stoul(arguments[3]),
                  std::stoul(arguments[4]), count > 5 ? std::stoul(arguments[5]) : 0};
  const auto threads = static_cast<unsigned>(std::stoul(arguments[1]));
  auto outcome = async::Runtime({.threads = threads}).block_on(run(load));
  if (!outcome) fmt::print(stderr, "{}\n", outcome.error().to_text());
  return outcome ? 0 : 1;
}
