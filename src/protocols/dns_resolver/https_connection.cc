/*
 * Sends DNS queries as HTTP/2 POST requests over one shared connection. `send` first fetches any
 * further headers, then runs `exchange` under the deadline, which encodes the query, builds the
 * request, and checks status and media type before it decodes the body. The members are const
 * after construction, so concurrent queries share no changing state of this class itself.
 */
#include "dns_resolver/transports.h"
#include "error/try.h"
#include "http2/connection.h"
#include "text/ascii.h"
#include "text/trim.h"

namespace dns_resolver {
namespace {

using async::Task;
using dns::Message;
using Headers = ConnectionSettings::Headers;

constexpr std::string_view media_type = "application/dns-message";

std::unexpected<NetError> http_failure(std::string_view text) {
  return std::unexpected(NetError(NetError::Kind::http, std::string(text)));
}

bool carries_dns(const http::Response& response) {
  // A response without the header counts as DNS, and decoding then decides. Parameters after a
  // semicolon are cut off, so "Application/DNS-Message; x=1" passes too.
  std::string_view type = response.headers.first("content-type").value_or(media_type);
  return text::equal_ignoring_case(text::trim(type.substr(0, type.find(';'))), media_type);
}

// Each query is a POST on a stream of its own (RFC 8484).
class HttpsConnection final : public Connection {
 public:
  HttpsConnection(std::unique_ptr<async::ByteStream> stream, const NameServer& server,
                  const ConnectionSettings& settings)
      : connection_(http2::Connection::start(std::move(stream))),
        uri_(uri_of(server)),
        further_headers_(settings.headers) {}

  Task<Result<Message>> send(Message query, async::Instant deadline) override {
    Headers headers;
    if (further_headers_) {
      // The time that this takes is not the server's, and a token that is slow to come must not
      // fail every query.
      async::Duration time_left = deadline - async::now();
      // With 5 s left and a callback that takes 2 s, the exchange still gets 5 s, and the caller
      // waits about 7 s in all.
      headers = co_await further_headers_();
      deadline = async::after(time_left);
    }
    co_return co_await until(deadline, exchange(std::move(query), std::move(headers)));
  }

  bool is_closed() const override { return !connection_.is_usable(); }

 private:
  static std::string uri_of(const NameServer& server) {
    // A colon cannot occur in a host name, so it marks an IPv6 literal, which a URI needs in
    // brackets; otherwise the colons would read as the start of a port.
    bool is_ipv6 = server.tls_name.contains(':');
    return "https://" + (is_ipv6 ? "[" + server.tls_name + "]" : server.tls_name) + server.path;
  }

  Result<http::Request> request_for(std::string body, const Headers& further) const {
    auto request = http::Request::create(http::Method::post(), uri_);
    if (!request) return http_failure(to_text(request.error()));
    // The names here are constants and the values a constant or plain digits, so `value()` counts
    // on success. The caller's headers below get no such trust.
    request->headers.append("content-type", media_type).value();
    request->headers.append("accept", media_type).value();
    request->headers.append("content-length", std::to_string(body.size())).value();
    for (const auto& [name, bytes] : further) {
      // A value that HTTP forbids, or a header that `append` refuses, is skipped, so one bad
      // header does not cost the query.
      if (auto value = http::HeaderValue::from_bytes(bytes))
        std::ignore = request->headers.append(name, *std::move(value));
    }
    request->body = http::Body(std::move(body));
    return *std::move(request);
  }

  Task<Result<Message>> exchange(Message query, Headers headers) {
    // `query` is this coroutine's own copy, and the same copy goes to `decode_response` below, so
    // the server must answer with id 0 as well. The caller gets the response with that id, not its
    // own.
    query.header.id = 0;  // RFC 8484, 4.1
    auto request = CO_TRY(request_for(CO_TRY(encode_query(query)), headers));
    auto response = co_await connection_.send(std::move(request));
    if (!response) co_return http_failure(response.error().to_text());
    // Checked before the media type, so that an error page is reported by its status and not as a
    // response that is no DNS message.
    if (!response->status.is_success())
      co_return std::unexpected(NetError::of_http_status(response->status.number()));
    if (!carries_dns(*response)) co_return http_failure("the response is not a DNS message");
    // The size of the largest DNS message is the limit for the body, so a server cannot make the
    // client gather an endless one.
    auto body = co_await response->body.read_to_end(dns::largest_message);
    if (!body) co_return http_failure(body.error().to_text());
    co_return decode_response(query, *body);
  }

  const http2::Connection connection_;
  const std::string uri_;
  // An empty function means that there are no further headers, and `send` then leaves the deadline
  // as it is.
  const std::function<Task<Headers>()> further_headers_;
};

}  // namespace

std::shared_ptr<Connection> https_connection(std::unique_ptr<async::ByteStream> stream,
                                             const NameServer& server,
                                             const ConnectionSettings& settings) {
  return std::make_shared<HttpsConnection>(std::move(stream), server, settings);
}

}  // namespace dns_resolver
