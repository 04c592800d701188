// The HTTP/3 client.
//
//   auto connection = CO_TRY(co_await http3::Connection::connect(std::move(socket), host, params));
//   http3::Response response = CO_TRY(co_await
//   connection.sender().send_request(std::move(request))); std::string text = CO_TRY(co_await
//   response.body.read_to_end(limit));

#pragma once

#include "corvel_async/connect.h"
#include "corvel_async/h3_controller.h"
#include "http/message.h"
#include "http3/datagram_socket.h"

namespace http3 {

using corvel_async::SendRequestError;

// A CONNECT that was accepted has no body, but `upgraded`; an extended one has `datagrams` instead.
// A body that is cut off, by a reset, by the end of the connection or short of its length, fails.
struct Response : http::Response {
  std::uint64_t stream_id = 0;
  std::unique_ptr<DatagramSocket> datagrams;
};

// Sends requests on a connection, which it does not keep alive. Copies may go to any task.
class SendRequest {
 public:
  explicit SendRequest(corvel_async::H3Controller controller)
      : controller_(std::move(controller)) {}

  // The sender may go while this waits. Dropping the task cancels the request.
  async::Task<std::expected<Response, SendRequestError>> send_request(http::Request request) const;

 private:
  corvel_async::H3Controller controller_;
};

// Owns a connection: dropping it closes that, after what its controller was told before. Requests
// that are still open fail then.
class Connection {
 public:
  // See corvel_async::connect_with_config().
  static async::Task<error::IoResult<Connection>> connect(
      async::UdpSocket socket, std::string host, corvel_async::ConnectionParams params,
      corvel_async::Http3Settings settings = {});

  SendRequest sender() const { return SendRequest(controller_); }
  // For closing it with a code, for statistics, and for all else that the QUIC connection knows.
  const corvel_async::H3Controller& controller() const { return controller_; }
  // The QUIC connection, for its addresses and its id, and for how it ended.
  const corvel_async::QuicConnection& quic() const { return quic_; }

 private:
  Connection(corvel_async::QuicConnection quic, corvel_async::H3Controller controller)
      : quic_(std::move(quic)), controller_(std::move(controller)) {}

  corvel_async::QuicConnection quic_;
  corvel_async::H3Controller controller_;
};

}  // namespace http3
