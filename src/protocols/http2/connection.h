#pragma once

#include <memory>

#include "async/time.h"
#include "http/message.h"
#include "http2/config.h"

namespace http2 {

// The client's end of an HTTP/2 connection: any number of requests at a time.
//
//   auto connection = http2::Connection::start(std::move(tls_stream));
//   auto response = CO_TRY(co_await connection.send(std::move(request)));
//
// A task of its own moves the bytes. Copies are handles of one connection, for any thread. When
// the last handle and the last stream have gone, the task says GOAWAY and ends.
class Connection {
 public:
  // Requests may follow at once; they do not wait for the server's settings.
  static Connection start(std::unique_ptr<async::ByteStream> transport, const Config& config = {});

  // The URI gives scheme and authority. Dropping the task or the response cancels the stream. A
  // server may answer before it has the whole body, which is then sent for as long as the response
  // lasts. Fails with `canceled` if the connection takes no more requests.
  //
  // A CONNECT has no body. If the answer is 200, `upgraded` is the tunnel: a write takes what the
  // server's windows allow, and a reset with NO_ERROR or CANCEL reads as the end.
  async::Task<http::Result<http::Response>> send(http::Request request) const;

  // False for good after a GOAWAY or a failure.
  bool is_usable() const;
  // Completes when the connection has ended, and does not keep it from ending.
  async::Task<http::Result<>> closed() const;
  // Fails all streams unless the server answers a ping within `patience`.
  void demand_answer(async::Duration patience) const;
  // Fails all streams and drops the transport without a word.
  void abort() const;

 private:
  struct Owner;
  explicit Connection(std::shared_ptr<const Owner> owner) : owner_(std::move(owner)) {}
  static async::Task<http::Result<http::Response>> exchange(Connection connection,
                                                            http::Request request);

  std::shared_ptr<const Owner> owner_;
};

}  // namespace http2
