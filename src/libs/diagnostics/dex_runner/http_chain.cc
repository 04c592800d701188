/*
 * Carries out an HTTP test, from its first URL through at most ten redirects, and returns the
 * answer to the last request. run() alternates between request(), which looks up the host,
 * connects, sends and reads, and redirect(), which moves url_ to the next target. request() starts
 * each time with an empty answer_, while the start time, the redirect count and times and the
 * servers' addresses carry over. They are not reset by run(), so an object serves a single run.
 */
#include "dex_runner/http_chain.h"

#include <algorithm>
#include <array>

#include "async/lookup.h"
#include "async/tcp.h"
#include "async/time.h"
#include "error/try.h"
#include "events/log.h"
#include "http1/connection.h"
#include "product/version.h"
#include "text/utf8.h"
#include "tls/stream.h"
#include "url/passwords.h"
#include "url/url.h"

namespace dex_runner {

namespace {

using namespace std::chrono_literals;

constexpr auto lookup_limit = 3s;
// Connecting, the TLS handshake, the response's head and its body each get this much, so one
// request may take up to 3 + 4 * 5 = 23 seconds.
constexpr auto stage_limit = 5s;  // for each stage after it
constexpr int most_redirects = 10;
constexpr std::size_t largest_body = 1024 * 1024;  // of what is kept

// Every scheme but http counts as encrypted, here as in is_encrypted().
std::uint16_t port_of(const http::Uri& url) {
  return url.port().value_or(url.scheme() == "http" ? 80 : 443);
}

// The lookup and the TLS name need a bare address: "[2001:db8::1]" becomes "2001:db8::1".
std::string host_without_brackets(const http::Uri& url) {
  std::string_view host = url.host();
  if (host.starts_with('[')) host = host.substr(1, host.size() - 2);
  return std::string(host);
}

bool have_same_origin(const http::Uri& a, const http::Uri& b) {
  auto origin = [](const http::Uri& url) {
    return http::Uri::from_text(std::string(url.scheme()).append("://").append(url.host()));
  };
  return origin(a) == origin(b) && port_of(a) == port_of(b);
}

// Other codes of the 3xx range, such as 304, end the chain as an ordinary answer.
bool is_redirect(http::StatusCode status) {
  return status == 301 || status == 302 || status == 303 || status == 307 || status == 308;
}

std::uint64_t get_header_bytes(const http::HeaderMap& headers) {
  std::uint64_t size = 0;
  for (const http::Header& header : headers) {
    for (const http::HeaderValue& value : header.values) {
      // The name counts again for each of its values, and separators are left out: "x-key" with
      // "one" and "two" gives 2 * (5 + 3) = 16.
      size += header.name.size() + value.bytes().size();
    }
  }
  return size;
}

// Results are uploaded together, and one value that is no text would keep all of them from being
// sent.
http::HeaderMap with_texts_only(const http::HeaderMap& headers) {
  http::HeaderMap texts;
  for (const http::Header& header : headers) {
    for (const http::HeaderValue& value : header.values) {
      if (value.text()) std::ignore = texts.append(header.name, value);
    }
  }
  return texts;
}

// Only this computer and its neighbours on the same link reach such an address. They trust it more
// than others, and no site may have the daemon, which is root, ask them for something.
bool is_of_this_link(ip::Address address) {
  constexpr std::array<std::uint8_t, 12> mapped = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xff, 0xff};
  const auto bytes = address.bytes();
  if (address.is_v6() && std::ranges::equal(bytes.first(mapped.size()), mapped))
    address = ip::Address(bytes.last<4>());
  return address.is_loopback() || address.is_link_local() || address.is_unspecified();
}

// The result of a stage that has a time limit, or the text for its end.
template <class T>
error::Result<typename T::value_type> within_limit(std::expected<T, async::TimedOut> stage,
                                                   const char* timed_out, const char* failed) {
  // The two layers fail differently: the outer one means that time ran out and has no cause to
  // tell, the inner one keeps its own error beneath the context.
  if (!stage) return std::unexpected(timed_out);
  if (!*stage) return std::unexpected(error::Error(stage->error()).context(failed));
  if constexpr (std::is_void_v<typename T::value_type>) {
    return {};
  } else {
    return **std::move(stage);
  }
}

}  // namespace

async::Task<error::Result<api_dex::HttpGetAnswer>> HttpChain::run() {
  url_ = params_.url;
  if (url_.scheme().empty()) {
    url_ = CO_TRY(http::Uri::from_text("https://" + url_.to_text()), "Invalid URL format");
  }
  first_url_ = url_;
  while (true) {
    auto headers = CO_TRY(co_await request());
    // Without follow_redirects the redirect itself is the answer.
    if (!params_.follow_redirects || !is_redirect(http::StatusCode(answer_.status_code))) break;
    CO_TRY(redirect(headers));
  }
  // Set only at the end, since each request() clears answer_.
  answer_.redirect_start = redirect_start_;
  answer_.redirect_end = redirect_end_;
  co_return answer_;
}

async::Task<error::Result<http::HeaderMap>> HttpChain::request() {
  answer_ = {};
  if (url_.host().empty()) co_return std::unexpected("URL missing host");

  answer_.domain_lookup_start = elapsed();
  auto addresses = CO_TRY(within_limit(
      co_await async::timeout(lookup_limit,
                              async::lookup_host(host_without_brackets(url_), port_of(url_))),
      "DNS lookup timed out", "DNS lookup failed"));
  const ip::SocketAddress server = addresses.front();
  answer_.domain_lookup_end = elapsed();
  // Stored before anything connects, so first_server() has the address even if a later stage
  // fails.
  if (redirects_ == 0) first_server_ = server.address;
  if (auto before = std::exchange(last_server_, server.address);
      before && *before != server.address && is_of_this_link(server.address))
    co_return std::unexpected("Redirect to a local address refused");

  answer_.connect_start = elapsed();
  auto tcp =
      CO_TRY(within_limit(co_await async::timeout(stage_limit, async::TcpStream::connect(server)),
                          "TCP connection timed out", "TCP connection failed"));
  answer_.connect_end = elapsed();
  // The descriptor must be asked before the stream is moved into ask().
  answer_.client_ip =
      CO_TRY(async::local_address(tcp.descriptor()), "Could not get client IP address").address;
  answer_.server_ip = tcp.peer().address;

  auto response = CO_TRY(co_await ask(std::make_unique<async::TcpStream>(std::move(tcp))));
  answer_.status_code = response.status.number();
  // Counts all headers, also those that with_texts_only() leaves out of the answer.
  answer_.header_bytes = get_header_bytes(response.headers);
  if (params_.include_response_headers)
    answer_.headers = {.headers = with_texts_only(response.headers)};
  answer_.response_start = elapsed();
  // The body of a redirect is read as well, before the next request begins.
  CO_TRY(within_limit(co_await async::timeout(stage_limit, read(std::move(response.body))),
                      "HTTP(s) request timed out", "HTTP(s) response body download failed"));
  answer_.response_end = elapsed();
  co_return std::move(response.headers);
}

async::Task<error::Result<http::Response>> HttpChain::ask(
    std::unique_ptr<async::ByteStream> stream) {
  answer_.secure_connection_start = elapsed();
  // Built before the handshake, so headers that cannot be sent are reported without waiting for
  // the server.
  http::Request request = CO_TRY(make_request(), "HTTP request setup failed");
  auto secured =
      CO_TRY(within_limit(co_await async::timeout(stage_limit, secure(std::move(stream))),
                          "TLS handshake timed out", "TLS handshake failed"));
  http1::Connection connection(std::move(secured));
  answer_.request_start = elapsed();
  co_return within_limit(co_await async::timeout(stage_limit, connection.send(std::move(request))),
                         "HTTP(s) request timed out", "HTTP(s) request failed");
}

async::Task<error::Result<std::unique_ptr<async::ByteStream>>> HttpChain::secure(
    std::unique_ptr<async::ByteStream> stream) const {
  // A plain http test never looks at config_, so unreadable certificates fail only the encrypted
  // requests.
  if (!is_encrypted()) co_return stream;
  auto config = CO_TRY(config_);
  // The name to verify comes from the URL, even if the test sets a "host" header of its own.
  auto name = CO_TRY(tls::ServerName::from_text(host_without_brackets(url_)));
  auto encrypted = CO_TRY(co_await tls::Stream::connect(config, name, std::move(stream)),
                          "Failed to initiate tls");
  co_return std::make_unique<tls::Stream>(std::move(encrypted));
}

async::Task<error::Result<>> HttpChain::read(http::Body body) {
  std::string kept;
  std::uint64_t size = 0;
  // The rest of a large page would only load the line.
  while (size < largest_body) {
    http::Chunk chunk = CO_TRY(co_await body.next());
    if (chunk.empty()) break;
    size += chunk.size();
    if (params_.include_response_body) {
      // kept has the size reached before this chunk, which is below the limit, so the subtraction
      // cannot wrap. With 1,048,000 bytes kept, a chunk of 4,096 is cut to 576.
      chunk = chunk.first(std::min(chunk.size(), largest_body - kept.size()));
      kept.append(chunk.begin(), chunk.end());
    }
  }
  // The last chunk may have carried size past the limit; a body_bytes of 1,048,576 thus means that
  // much or more.
  answer_.body_bytes = std::min<std::uint64_t>(size, largest_body);
  // A body that is not UTF-8 is left out, but its size is still told.
  if (params_.include_response_body && text::is_utf8(kept)) answer_.body = {std::move(kept)};
  co_return {};
}

bool HttpChain::is_at_first_origin() const { return have_same_origin(url_, first_url_); }

error::Result<http::Request> HttpChain::make_request() const {
  auto request = TRY(http::Request::create(params_.method, url_.path_and_query()));
  TRY(request.headers.set("host", url_.host_and_port()));
  // The test's headers and body may be confidential, so another origin gets neither. The
  // comparison is with the first URL and not the previous one: a chain from a.example to b.example
  // and back sends them again on its return.
  if (is_at_first_origin()) {
    // The test's own value has to replace the one from the URL; appended to it, the request would
    // have two.
    if (params_.headers.contains("host")) request.headers.remove("host");
    for (const http::Header& header : params_.headers) {
      for (const http::HeaderValue& value : header.values) {
        TRY(request.headers.append(header.name, value));
      }
    }
    if (params_.request_body) {
      request.body = http::Body(std::string(params_.request_body->reveal()));
    }
  }
  // Checked after the test's headers are in, so that its own user agent wins. At another origin
  // those are missing and the default is sent.
  if (!request.headers.contains("user-agent")) {
    TRY(request.headers.set("user-agent", "quorvane-dex/" + std::string(product::version)));
  }
  return request;
}

error::Result<> HttpChain::redirect(const http::HeaderMap& headers) {
  redirect_end_ = elapsed();
  // The start stays at the first redirect, while the end moves on with each one.
  if (!redirect_start_) redirect_start_ = redirect_end_;
  // Counted before the comparison: the tenth redirect still passes, the eleventh fails.
  if (++redirects_ > most_redirects) return std::unexpected("Too many redirects (max 10)");

  const auto& values = headers.values("location");
  // Only the first value is used, and one that is not text is treated like a missing header.
  auto location = values.empty() ? std::unexpected(http::SyntaxError()) : values.front().text();
  if (!location) return std::unexpected("Redirect location header missing or invalid");
  auto resolve = [&]() -> error::Result<http::Uri> {
    auto base = TRY(url::Url::from_text(url_.to_text()),
                    "invalid base URL: " + url::without_secrets(url_.to_text()));
    return TRY(http::Uri::from_text(TRY(base.resolve(*location)).to_text()));
  };
  http::Uri target = TRY(
      resolve(), "failed to resolve redirect url, location: " + url::without_secrets(*location));
  if (target.host() != url_.host()) {
    LOG_INFO_TO("dex", "Cross-site redirect from {} to {}", url::without_secrets(url_.to_text()),
                url::without_secrets(target.to_text()));
  }
  url_ = std::move(target);
  return {};
}

}  // namespace dex_runner
