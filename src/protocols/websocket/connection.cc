/*
 * Upgrades an HTTP/1.1 connection to a websocket, then carries bytes between its stream and the
 * engine, which turns them into messages and back. open() creates a Connection only after the
 * server's answer has passed every check. From then on receive(), send_text() and close() all
 * empty the engine's outgoing bytes through flush(). Whatever is unsent stays in the engine, and
 * is_flushed_ remembers an unfinished flush, so the next call completes one that was dropped.
 */
#include "websocket/connection.h"

#include <fmt/format.h>
#include <openssl/rand.h>
#include <openssl/sha.h>

#include "error/try.h"
#include "http1/connection.h"
#include "text/ascii.h"
#include "text/base64.h"

namespace websocket {
namespace {

using async::Task;

// 16 random bytes make 24 characters. With a new key each time, the answer to an earlier request
// does not fit.
std::string new_key() {
  std::array<std::uint8_t, 16> key;
  RAND_bytes(key.data(), key.size());
  return text::to_base64(key);
}

// The proof that a server has understood the request (RFC 6455, section 4.2.2).
std::string answer_to(const std::string& key) {
  // The hash covers the key's Base64 text as sent, not the 16 bytes behind it.
  const std::string text = key + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11";
  std::array<std::uint8_t, SHA_DIGEST_LENGTH> digest;
  SHA1(reinterpret_cast<const std::uint8_t*>(text.data()), text.size(), digest.data());
  return text::to_base64(digest);
}

error::Result<> check(const http::Response& response, const std::string& key) {
  if (!response.upgraded || response.status != 101)
    return std::unexpected(fmt::format("HTTP error: {}", response.status.to_text()));
  const auto& headers = response.headers;
  if (!text::equal_ignoring_case(headers.first("upgrade").value_or(""), "websocket"))
    return std::unexpected("the server has upgraded to another protocol");
  // A missing header compares unequal too, so it fails here.
  if (headers.first("sec-websocket-accept") != answer_to(key))
    return std::unexpected("the key in \"Sec-WebSocket-Accept\" does not match");
  if (headers.contains("sec-websocket-extensions") || headers.contains("sec-websocket-protocol"))
    return std::unexpected("the server has chosen an extension that nobody offered");
  return {};
}

}  // namespace

Task<error::Result<std::unique_ptr<Connection>>> Connection::open(
    std::unique_ptr<async::ByteStream> stream, http::Request request) {
  const std::string key = new_key();
  for (auto [name, value] : std::initializer_list<std::pair<std::string_view, std::string_view>>{
           {"connection", "Upgrade"},
           {"upgrade", "websocket"},
           {"sec-websocket-version", "13"},
           {"sec-websocket-key", key}})
    CO_TRY(request.headers.set(name, value));

  // Takes the stream over; after the upgrade it comes back in response.upgraded.
  http1::Connection http(std::move(stream));
  http::Response response = CO_TRY(co_await http.send(std::move(request)));
  CO_TRY(check(response, key));
  co_return std::make_unique<Connection>(std::move(response.upgraded));
}

Connection::Connection(std::unique_ptr<async::ByteStream> upgraded)
    : stream_(std::move(upgraded)) {}

Task<error::Result<std::optional<Message>>> Connection::receive() {
  for (;;) {
    // One read may bring several messages, so those already there go first.
    if (auto message = engine_.next_message()) co_return message;
    // Before the wait, so that bytes the engine has ready do not lie until the server speaks
    // again, and before has_ended(), so that the last ones still go out.
    CO_TRY(co_await flush());
    if (engine_.has_ended()) co_return std::nullopt;
    const std::size_t count = CO_TRY(co_await stream_->read(buffer_));
    if (count == 0) co_return std::nullopt;
    engine_.receive(std::span(buffer_).first(count));
  }
}

Task<error::Result<>> Connection::send_text(std::string text) {
  // The engine has the text before the flush is awaited. If that is dropped, any later call sends
  // the rest; sending the text again would queue it twice.
  engine_.send_text(text);
  co_return co_await flush();
}

Task<error::Result<>> Connection::close() {
  engine_.close();
  co_return co_await flush();
}

Task<error::Result<>> Connection::flush() {
  while (!engine_.outgoing().empty()) {
    // Cleared before the write: if the wait is dropped after bytes have gone out, the next call
    // still flushes them.
    is_flushed_ = false;
    // A write may take only some of the bytes. Just those are marked as sent, and the loop offers
    // the rest.
    engine_.mark_as_sent(
        CO_TRY(co_await async::polled([this](async::Waiter& waiter, async::Context& context) {
          return stream_->poll_write(engine_.outgoing(), waiter, context);
        })));
  }
  if (is_flushed_) co_return {};
  CO_TRY(co_await async::polled([this](async::Waiter& waiter, async::Context& context) {
    return stream_->poll_flush(waiter, context);
  }));
  is_flushed_ = true;
  co_return {};
}

}  // namespace websocket
