#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

struct wslay_event_context;

namespace websocket {

struct Message {
  enum class Kind : std::uint8_t { text, binary };
  Kind kind = Kind::text;
  std::string data;  // UTF-8 in a text
};

// The client's side of the protocol (RFC 6455) without I/O: it is given what the server has sent,
// and tells what shall go to the server. It answers pings and a close by itself.
class Engine {
 public:
  // A longer message closes the connection.
  explicit Engine(std::size_t longest_message);
  Engine(const Engine&) = delete;

  void receive(std::span<const std::uint8_t> bytes);
  // The next whole message that was received.
  std::optional<Message> next_message();

  void send_text(std::string_view text);
  void close();  // says that it was meant

  // The bytes that are to be sent next, before all that comes later.
  std::span<const std::uint8_t> outgoing() const { return std::span(outgoing_).subspan(sent_); }
  void mark_as_sent(std::size_t count);

  // The server has closed, or broken the protocol: it is not listened to any more.
  bool has_ended() const;

 private:
  struct Callbacks;

  void collect_outgoing();

  std::span<const std::uint8_t> incoming_;  // during receive()
  std::deque<Message> messages_;
  std::vector<std::uint8_t> outgoing_;
  std::size_t sent_ = 0;
  std::unique_ptr<wslay_event_context, void (*)(wslay_event_context*)> context_;
};

}  // namespace websocket
