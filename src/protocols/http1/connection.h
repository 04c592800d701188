#pragma once

#include <memory>

#include "http/message.h"
#include "http1/options.h"

namespace http1 {

struct Slot;

// The client's end of an HTTP/1.1 connection: one exchange at a time, any number of them in turn.
//
//   http1::Connection connection(std::move(stream));
//   auto response = CO_TRY(co_await connection.send(std::move(request)));
//   auto page = CO_TRY(co_await response.body.read_to_end(limit));
//
// A connection needs no task: whoever waits for the response or reads its body reads the stream.
// The exchange owns the stream meanwhile, so a response may outlive this, and one that is dropped
// before its end closes the connection. Copies are handles of one connection, for any thread.
class Connection {
 public:
  explicit Connection(std::unique_ptr<async::ByteStream> stream, Options options = {});

  // Sends the request as it is: its Host header and the form of its target are the caller's. A
  // server may answer before it has the whole body, which is then sent for as long as the response
  // lasts. Fails with `canceled` if the connection is busy, or has ended since the last exchange.
  async::Task<http::Result<http::Response>> send(http::Request request) const;

  // Tells the peer that no more requests will come, unless an exchange is under way.
  async::Task<http::Result<>> shutdown() const;

  bool is_idle() const;    // as far as is known without reading
  bool is_closed() const;  // for good

 private:
  std::shared_ptr<Slot> slot_;
};

}  // namespace http1
