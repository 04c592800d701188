#pragma once

#include <array>

#include "async/byte_stream.h"
#include "http/message.h"
#include "websocket/engine.h"

namespace websocket {

// The client's end of a websocket.
//
//   auto request = CO_TRY(http::Request::create(http::Method::get(), "/news"));
//   CO_TRY(request.headers.append("host", "example.com"));
//   auto socket = CO_TRY(co_await Connection::open(std::move(tls), std::move(request)));
//   while (auto message = CO_TRY(co_await socket->receive())) ...
//
// One task uses it. Whatever it awaits here may be dropped at any time, and nothing is lost: a
// message half received or half sent goes on with the next call.
class Connection {
 public:
  static constexpr std::size_t longest_message = 1 << 20;

  // Asks for the upgrade, by a request that has all but the headers of the websocket itself.
  static async::Task<error::Result<std::unique_ptr<Connection>>> open(
      std::unique_ptr<async::ByteStream> stream, http::Request request);

  explicit Connection(std::unique_ptr<async::ByteStream> upgraded);

  // None when the server has ended the connection.
  async::Task<error::Result<std::optional<Message>>> receive();
  async::Task<error::Result<>> send_text(std::string text);
  // Tells the server that this was all. It need not answer.
  async::Task<error::Result<>> close();

 private:
  async::Task<error::Result<>> flush();

  std::unique_ptr<async::ByteStream> stream_;
  Engine engine_{longest_message};
  bool is_flushed_ = true;
  std::array<std::uint8_t, 16384> buffer_;
};

}  // namespace websocket
