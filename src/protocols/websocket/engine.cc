/*
 * Drives wslay's event interface from memory, so that the protocol runs without a socket.
 * receive() lends its bytes to the receive callback through incoming_, and whole data messages
 * land in messages_, from where next_message() takes them in order. Whatever wslay wants to send,
 * be it a text, a pong or a close, goes through collect_outgoing() to the end of outgoing_. The
 * caller writes outgoing() and reports its progress with mark_as_sent().
 */
#include "websocket/engine.h"

#include <openssl/rand.h>
#include <sys/types.h>
#include <wslay/wslay.h>

#include <algorithm>
#include <new>

namespace websocket {

struct Engine::Callbacks {
  static Engine& of(void* engine) { return *static_cast<Engine*>(engine); }

  static ssize_t receive(wslay_event_context* context, std::uint8_t* buffer, std::size_t size, int,
                         void* user) {
    auto& incoming = of(user).incoming_;
    if (incoming.empty()) {
      // Tells wslay that the input is used up for now; a frame cut off here goes on with the next
      // receive().
      wslay_event_set_error(context, WSLAY_ERR_WOULDBLOCK);
      return -1;
    }
    const std::size_t count = std::min(size, incoming.size());
    std::copy_n(incoming.begin(), count, buffer);
    incoming = incoming.subspan(count);
    return static_cast<ssize_t>(count);
  }

  // Takes whatever it is given and never asks wslay to wait, so one wslay_event_send() can empty
  // the queue.
  static ssize_t send(wslay_event_context*, const std::uint8_t* bytes, std::size_t size, int,
                      void* user) {
    auto& outgoing = of(user).outgoing_;
    outgoing.insert(outgoing.end(), bytes, bytes + size);
    return static_cast<ssize_t>(size);
  }

  // Proxies on the way must not be able to guess what the bytes on the wire will be.
  static int mask(wslay_event_context*, std::uint8_t* buffer, std::size_t size, void*) {
    return RAND_bytes(buffer, size) == 1 ? 0 : -1;
  }

  static void on_message(wslay_event_context*, const wslay_event_on_msg_recv_arg* received,
                         void* user) {
    // Control frames are no messages for the caller.
    if (wslay_is_ctrl_frame(received->opcode)) return;
    const bool is_text = received->opcode == WSLAY_TEXT_FRAME;
    of(user).messages_.push_back(
        {is_text ? Message::Kind::text : Message::Kind::binary,
         std::string(reinterpret_cast<const char*>(received->msg), received->msg_length)});
  }
};

Engine::Engine(std::size_t longest_message) : context_(nullptr, wslay_event_context_free) {
  constexpr wslay_event_callbacks callbacks = {
      .recv_callback = Callbacks::receive,
      .send_callback = Callbacks::send,
      .genmask_callback = Callbacks::mask,
      .on_frame_recv_start_callback = nullptr,
      .on_frame_recv_chunk_callback = nullptr,
      .on_frame_recv_end_callback = nullptr,
      .on_msg_recv_callback = Callbacks::on_message,
  };
  wslay_event_context* context = nullptr;
  // wslay hands this pointer back to the callbacks as their user argument, so the engine must stay
  // at its address as long as the context lives.
  if (wslay_event_context_client_init(&context, &callbacks, this) != 0) throw std::bad_alloc();
  context_.reset(context);
  wslay_event_config_set_max_recv_msg_length(context, longest_message);
}

void Engine::receive(std::span<const std::uint8_t> bytes) {
  incoming_ = bytes;
  // A failure turns reading off, which is what has_ended() reports.
  if (wslay_event_recv(context_.get()) != 0) wslay_event_shutdown_read(context_.get());
  // The bytes belong to the caller and may be gone after this call.
  incoming_ = {};
  // Receiving may have queued a pong or a close, which would otherwise stay inside wslay.
  collect_outgoing();
}

std::optional<Message> Engine::next_message() {
  if (messages_.empty()) return std::nullopt;
  Message first = std::move(messages_.front());
  messages_.pop_front();
  return first;
}

void Engine::send_text(std::string_view text) {
  const wslay_event_msg message = {WSLAY_TEXT_FRAME,
                                   reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
  wslay_event_queue_msg(context_.get(), &message);
  collect_outgoing();
}

void Engine::close() {
  wslay_event_queue_close(context_.get(), WSLAY_CODE_NORMAL_CLOSURE, nullptr, 0);
  collect_outgoing();
}

void Engine::mark_as_sent(std::size_t count) {
  // With 10 bytes waiting, a count of 4 leaves outgoing() with the last 6, and a further 6 empties
  // the buffer. Bytes are dropped only when none is left to send, so a partial write moves
  // nothing. A span from outgoing() must not be used after a call that appends or clears.
  sent_ += count;
  if (sent_ < outgoing_.size()) return;
  outgoing_.clear();
  sent_ = 0;
}

bool Engine::has_ended() const { return !wslay_event_get_read_enabled(context_.get()); }

// Takes all frames out of wslay at once, because its queue has no end.
void Engine::collect_outgoing() {
  if (wslay_event_send(context_.get()) != 0) wslay_event_shutdown_read(context_.get());
}

}  // namespace websocket
