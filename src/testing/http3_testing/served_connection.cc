/*
 * Answers the requests on one QUIC connection in the way their paths ask for, and notes in the
 * server's shared `seen_` what the peer did. serve() first notes transport events, sets up HTTP/3
 * once the handshake is done, and then takes turns between sending replies and reading events. A
 * request usually leaves a Reply in `replies_`, which send() carries on from call to call until it
 * is complete.
 */
#include "http3_testing/served_connection.h"

#include "error/try.h"
#include "text/bytes.h"
#include "text/hex.h"
#include "text/number.h"

namespace http3_testing {
namespace {

using corvel::Shutdown;
using corvel_h3::Event;

constexpr std::size_t piece_size = 32 * 1024;

// Empty both for a missing header and for an empty value. The view points into the headers and
// lives no longer than they do.
std::string_view field(const corvel_h3::Headers& headers, std::string_view name) {
  auto found = std::ranges::find(headers, name, &corvel_h3::Header::name);
  return found == headers.end() ? std::string_view() : found->value;
}

}  // namespace

ServedConnection::ServedConnection(corvel::Connection connection, TestServer::Seen& seen)
    : quic(std::move(connection)), seen_(seen) {
  // Registered by address, so the object must stay where it was made.
  quic.set_datagram_receiver(this);
}

void ServedConnection::serve() {
  note_transport();
  if (!h3_ && quic.is_established()) {
    auto h3 =
        corvel_h3::Connection::with_transport(quic, {.settings = {.connect_protocol_enabled = 1}});
    if (!h3) return;
    h3_ = std::move(*h3);
    ++seen_.connections;
    seen_.resumed += quic.is_resumed();
  }
  if (!h3_) return;
  // A round with events is followed by another, so a request that was just read gets its reply in
  // the same call.
  for (bool had_events = true; had_events;) {
    for (auto reply = replies_.begin(); reply != replies_.end();) {
      auto sent = send(reply->first, reply->second);
      if (!sent && sent.error().transport == corvel::Error::StreamStopped)
        seen_.stop_codes.push_back(sent.error().transport.value);
      // Only these two errors keep the reply for a later try; success and any other error remove
      // it.
      bool waits = !sent && (sent.error() == corvel_h3::Error::Done ||
                             sent.error() == corvel_h3::Error::StreamBlocked);
      reply = waits ? std::next(reply) : replies_.erase(reply);
    }
    for (had_events = false; auto event = h3_->poll(quic); had_events = true) on_event(*event);
  }
}

void ServedConnection::note_transport() {
  // The connection counts from its start, so only the growth is added: from 2 to 3 adds 1.
  seen_.key_updates += quic.stats().key_updates - key_updates_;
  key_updates_ = quic.stats().key_updates;
  while (auto event = quic.path_event_next())
    seen_.migrations += event->kind == corvel::PathEvent::PeerAddressMigrated;
  // The error stays set once it is there; the flag lets it be noted a single time.
  if (quic.peer_error() && !std::exchange(close_noted_, true))
    seen_.closes.push_back(*quic.peer_error());
}

void ServedConnection::on_event(const Event& event) {
  if (event.kind == Event::Reset) seen_.reset_codes.push_back(event.error_code);
  // Headers without a method are the trailers of a request that is already known.
  if (event.kind == Event::Headers && !field(event.headers, ":method").empty())
    return on_request(event.id, event.headers);
  auto reply = replies_.find(event.id);
  if (reply == replies_.end()) return;
  if (event.kind == Event::Headers) reply->second.trailers = event.headers;
  if (event.kind == Event::Finished && reply->second.echoes) reply->second.complete = true;
}

void ServedConnection::on_request(std::uint64_t id, const corvel_h3::Headers& headers) {
  std::string_view path = field(headers, ":path");
  // "/bytes/100" gives "100". Without a slash, rfind() gives npos, and adding 1 wraps to 0, which
  // leaves the whole path.
  std::string_view argument = path.substr(path.rfind('/') + 1);
  if (path.starts_with("/bytes/")) {
    replies_[id] = {.size = text::parse_natural(argument).value(), .complete = true};
    replies_[id].head->push_back({"content-length", std::string(argument)});
  } else if (path.starts_with("/raw/")) {
    // Goes onto the stream as it is, without HTTP/3 frames, and ends it: "/raw/0102" sends the
    // bytes 1 and 2.
    std::ignore = quic.stream_send(id, text::from_hex(argument).value(), true);
  } else if (path == "/reset") {
    replies_[id] = {.unsent = "begun", .resets = true};
  } else if (path == "/early") {
    // The reply is complete from the start, though the request may still be coming; the peer is
    // told that the rest is not wanted.
    replies_[id] = {.unsent = "enough", .complete = true};
    h3_->shutdown_stream(quic, id, Shutdown::Read, corvel_h3::h3_no_error);
  } else if (path == "/goaway") {
    std::ignore = h3_->send_goaway(quic, id);
  } else if (path.starts_with("/close/")) {
    std::ignore = quic.close(true, text::parse_natural(argument).value(), "as asked");
  } else if (path != "/silent") {
    replies_[id] = {.echoes = true};
  }
}

// Succeeds when the reply is complete.
corvel_h3::Result<> ServedConnection::send(std::uint64_t id, Reply& reply) {
  // Only a failure matters here: a stream that the peer has stopped ends the reply before anything
  // is written, and serve() notes the code.
  TRY(quic.stream_capacity(id));
  if (reply.head) TRY(h3_->send_response_with_priority(quic, id, *reply.head, {}, false));
  // Reached only after the head was sent or was already gone; a blocked head stays for the next
  // call.
  reply.head.reset();
  while (true) {
    if (reply.unsent.empty() && reply.offset < reply.size) {
      // A size of 70000 goes out in pieces of 32768, 32768 and 4464 bytes. The offset counts what
      // was made, not what was sent.
      reply.unsent = pattern(std::min(piece_size, reply.size - reply.offset), reply.offset);
      reply.offset += reply.unsent.size();
    } else if (reply.unsent.empty() && reply.echoes) {
      reply.unsent.resize(piece_size);
      // Cut to what was received; with nothing to read it becomes empty and ends the loop.
      reply.unsent.resize(
          h3_->recv_body(quic, id, text::writable_bytes_of(reply.unsent)).value_or(0));
    }
    if (reply.unsent.empty()) break;
    // Possibly only a part is taken; the rest stays in `unsent` and goes first next time. On an
    // error nothing is erased.
    reply.unsent.erase(0, TRY(h3_->send_body(quic, id, text::bytes_of(reply.unsent), false)));
  }
  // Until the request stream has something to read, the reply stays unfinished and is tried again
  // later.
  if (reply.resets && quic.stream_readable_size(id) > 0) {
    h3_->shutdown_stream(quic, id, Shutdown::Write, corvel_h3::h3_request_cancelled);
    return {};
  }
  if (!reply.complete) return corvel_h3::fail(corvel_h3::Error::Done);
  // The trailers end the stream themselves; without them an empty last piece of body does.
  if (!reply.trailers.empty())
    return h3_->send_additional_headers_with_priority(quic, id, reply.trailers, {}, true, true);
  TRY(h3_->send_body(quic, id, {}, true));
  return {};
}

}  // namespace http3_testing
