/*
 * Plays a WebSocket server by hand against the real Connection, over a pair of in-memory streams.
 * The first test lets answer_upgrade() answer the opening request while Connection::open() waits
 * for it. The other two begin with a Connection on a bare stream, write raw frame bytes as the
 * server, and use Wire::frame() to see what the client sent back. Expected frames are pairs of the
 * first byte, which holds the final bit and the opcode, and the unmasked payload.
 */
#include "websocket/connection.h"

#include <gmock/gmock.h>
#include <openssl/sha.h>

#include "async/join.h"
#include "async/memory_stream.h"
#include "async/testing.h"
#include "text/base64.h"

namespace websocket {
namespace {

using async::Task;

// A server that is worked by hand.
struct Wire {
  std::unique_ptr<async::ByteStream> client;
  std::unique_ptr<async::ByteStream> server;

  Wire() { std::tie(client, server) = async::memory_streams(); }

  // A stream that ends early fails the expectation but still returns size bytes, so the callers
  // may index the result.
  Task<std::string> read(std::size_t size) {
    std::string bytes(size, '\0');
    std::span buffer(reinterpret_cast<std::uint8_t*>(bytes.data()), size);
    EXPECT_TRUE(co_await server->read_exact(buffer));
    co_return bytes;
  }
  // The next frame of the client: its first byte and what it carries, unmasked.
  Task<std::pair<int, std::string>> frame() {
    // Frames of a client are masked: two header bytes come first, then the four bytes of the mask.
    const std::string head = co_await read(6);
    // The low seven bits are the length itself only up to 125; 126 and 127 announce a longer
    // length field, so this helper is for short frames.
    std::string data = co_await read(head[1] & 0x7f);
    for (std::size_t i = 0; i < data.size(); ++i)
      data[i] = static_cast<char>(data[i] ^ head[2 + i % 4]);
    co_return std::pair(std::uint8_t(head[0]), data);
  }
};

// Reads the request and answers it; ACCEPT stands for what the key calls for.
Task<std::string> answer_upgrade(Wire* wire, std::string headers) {
  // Read byte by byte, so that nothing behind the blank line is taken from the stream.
  std::string request;
  while (!request.ends_with("\r\n\r\n")) request += co_await wire->read(1);
  constexpr std::string_view name = "sec-websocket-key: ";
  const std::size_t key = request.find(name) + name.size();
  // The accept value is the Base64 form of the SHA-1 of the key followed by this fixed text from
  // the protocol.
  const std::string text =
      request.substr(key, request.find('\r', key) - key) + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11";
  std::array<std::uint8_t, SHA_DIGEST_LENGTH> digest;
  SHA1(reinterpret_cast<const std::uint8_t*>(text.data()), text.size(), digest.data());
  // Cases without the placeholder are sent as they stand, which is how a wrong or missing accept
  // value reaches the client.
  if (auto at = headers.find("ACCEPT"); at != headers.npos)
    headers.replace(at, 6, text::to_base64(digest));
  EXPECT_TRUE(co_await wire->server->write_all("HTTP/1.1 " + headers + "\r\n\r\n"));
  co_return request;
}

http::Request news() { return http::Request::create(http::Method::get(), "/news").value(); }

ASYNC_TEST(Websocket, IsOpenedOnlyByAServerThatHasUnderstood) {
  const std::string switched = "101 Switching Protocols\r\nConnection: Upgrade\r\n";
  // Headers of the answer, and a part of the expected error; an empty text means that the
  // connection must open. The first case also shows that the protocol's name is compared without
  // regard to case.
  const std::pair<std::string, const char*> cases[] = {
      {switched + "Upgrade: WebSocket\r\nSec-WebSocket-Accept: ACCEPT", ""},
      {switched + "Upgrade: websocket\r\nSec-WebSocket-Accept: x3JJHMbDL1EzLkh9GBhXDw==",
       "does not match"},
      {switched + "Upgrade: websocket", "does not match"},
      {switched + "Upgrade: h2c\r\nSec-WebSocket-Accept: ACCEPT", "another protocol"},
      {switched + "Upgrade: websocket\r\nSec-WebSocket-Accept: ACCEPT\r\n"
                  "Sec-WebSocket-Extensions: permessage-deflate",
       "nobody offered"},
      {"403 Forbidden\r\nContent-Length: 0", "HTTP error: 403 Forbidden"},
  };
  for (const auto& [headers, failure] : cases) {
    Wire wire;
    // Both sides have to run together, since open() ends only once its request has been answered.
    auto [socket, request] = co_await async::join(Connection::open(std::move(wire.client), news()),
                                                  answer_upgrade(&wire, headers));
    EXPECT_THAT(request, testing::StartsWith("GET /news HTTP/1.1\r\n"));
    EXPECT_EQ(socket.has_value(), *failure == '\0') << headers;
    if (!socket) EXPECT_THAT(socket.error().to_text(), testing::HasSubstr(failure));
  }
}

ASYNC_TEST(Websocket, AnswersPingsBetweenThePartsOfAMessage) {
  Wire wire;
  Connection socket(std::move(wire.client));
  // 0x01 is a text frame that is not final and carries "hel"; 0x89 is a whole ping with "hi".
  EXPECT_TRUE(co_await wire.server->write_all("\x01\x03hel\x89\x02hi"));
  // Dropping the wait loses nothing of either.
  EXPECT_FALSE(co_await async::timeout(std::chrono::seconds(1), socket.receive()));
  // 0x8a is a final pong, which repeats the payload of the ping.
  EXPECT_EQ(co_await wire.frame(), std::pair(0x8a, std::string("hi")));
  // 0x80 is the final continuation, so "hel" and "lo" make "hello"; a binary message of one byte
  // follows in the same write.
  EXPECT_TRUE(co_await wire.server->write_all("\x80\x02lo\x82\x01?"));
  auto text = co_await socket.receive();
  auto binary = co_await socket.receive();
  CO_ASSERT(text && *text && binary && *binary);
  EXPECT_EQ((**text).data, "hello");
  EXPECT_EQ((**binary).kind, Message::Kind::binary);

  EXPECT_TRUE(co_await socket.send_text("ping"));
  EXPECT_EQ(co_await wire.frame(), std::pair(0x81, std::string("ping")));
  EXPECT_TRUE(co_await socket.close());
  // A close frame carries its code with the high byte first: 0x03e8 is 1000, a normal closure.
  EXPECT_EQ(co_await wire.frame(), std::pair(0x88, std::string("\x03\xe8")));
}

ASYNC_TEST(Websocket, EndsWhenTheServerClosesOrBreaksTheRules) {
  // What the server sends, and the code in the close frame that must come back: 1001 is repeated,
  // while 1007, 1009 and 1002 are the client's own verdicts. In the third case 0x7f announces a
  // length of eight bytes, here 0x100001, one more than 1 MiB. A single byte of payload follows,
  // so the announced length alone must be enough. The explicit size 11 keeps the zero bytes in the
  // string.
  const std::pair<std::string, std::string> cases[] = {
      {"\x88\x02\x03\xe9", "\x03\xe9"},                                // goes away
      {"\x81\x01\xff", "\x03\xef"},                                    // no UTF-8
      {std::string("\x81\x7f\0\0\0\0\0\x10\0\x01!", 11), "\x03\xf1"},  // longer than 1 MiB
      {"\xc1\x01x", "\x03\xea"},                                       // an extension
  };
  for (const auto& [bytes, code] : cases) {
    Wire wire;
    Connection socket(std::move(wire.client));
    EXPECT_TRUE(co_await wire.server->write_all(bytes));
    auto received = co_await socket.receive();
    // Both kinds of end give a result without a message, not an error.
    EXPECT_TRUE(received && !*received);
    EXPECT_EQ(co_await wire.frame(), std::pair(0x88, code));
  }
}

}  // namespace
}  // namespace websocket
