/*
 * Carries a request over an HTTP/3 connection: it opens a stream, sends the body in a task of its
 * own while waiting for the head, and shapes what remains of the stream to fit the response.
 * connect() makes a driver and a controller as a pair, gives the driver to the QUIC connection and
 * keeps the controller, which each sender copies.
 */
#include "http3/client.h"

#include "async/spawn.h"
#include "error/try.h"
#include "http/field_syntax.h"
#include "http3/body.h"
#include "http3/fields.h"

namespace http3 {
namespace {

// The size that the response's body must have, if it is known (RFC 9114 section 4.1.2).
std::optional<std::uint64_t> expected_size(const http::Method& method,
                                           const http::ResponseHead& head) {
  // These have no content, whatever their content-length says: an answer to HEAD may announce 5000
  // and send nothing. With 0 instead of nullopt, ResponseSource refuses any data that comes.
  if (method == http::Method::head() || head.status == 204 || head.status == 304) return 0;
  return http::content_length(head.headers);
}

async::Task<std::expected<Response, SendRequestError>> exchange(
    corvel_async::H3Controller controller, http::Request request) {
  const bool is_connect = request.method == http::Method::connect();
  // A body of unknown size has nullopt here, which is unequal to 0, so it counts as a body.
  const bool has_body = request.body.size() != 0u;
  auto stream = controller.send_request(request_fields(request), has_body || is_connect);
  if (!stream)
    co_return std::unexpected(
        SendRequestError::of("Unable to send new client request to IO worker - H3 driver is gone"));

  // The response may come while the body is still being sent, and the body may outlast it.
  async::TaskHandle<> sending;
  if (has_body) {
    sending = async::spawn("send_http_body",
                           send_http_body(std::move(request.body), std::move(*stream->body)));
    // A moved-from optional still holds a value, so without this the tests of `stream->body` below
    // would take the spent writer for a usable one.
    stream->body.reset();
  }
  auto head = h3_response_to_http_response(CO_TRY(co_await stream->response.head()));
  if (!head) {
    stream->response.abort();
    co_return std::unexpected(SendRequestError::of(head.error()));
  }
  // From here the upload runs on by itself. The early returns above drop the handle instead, and
  // the upload with it.
  std::move(sending).detach();

  Response response;
  static_cast<http::ResponseHead&>(response) = std::move(*head);
  response.stream_id = stream->response.audit_stats().stream_id;
  const bool is_upgraded = is_connect && response.status.is_success();
  if (is_upgraded && stream->flow) {
    response.datagrams = std::make_unique<DatagramSocket>(*std::move(stream->flow));
  } else if (is_upgraded && stream->body) {
    response.upgraded = upgraded_stream(std::move(stream->response), std::move(*stream->body));
  } else {
    // A CONNECT that was refused still has its writer; finishing it ends the request's side, and
    // the answer is then read like any other.
    if (stream->body) stream->body->finish();
    response.body = response_body(std::move(*stream), expected_size(request.method, response));
  }
  co_return response;
}

}  // namespace

async::Task<std::expected<Response, SendRequestError>> SendRequest::send_request(
    http::Request request) const {
  return exchange(controller_, std::move(request));
}

async::Task<error::IoResult<Connection>> Connection::connect(async::UdpSocket socket,
                                                             std::string host,
                                                             corvel_async::ConnectionParams params,
                                                             corvel_async::Http3Settings settings) {
  auto client = corvel_async::H3Controller::create(settings);
  auto quic = CO_TRY(co_await corvel_async::connect_with_config(
      std::move(socket), std::move(host), std::move(params), std::move(client.driver)));
  co_return Connection(std::move(quic), std::move(client.controller));
}

}  // namespace http3
