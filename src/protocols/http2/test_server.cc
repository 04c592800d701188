/*
 * Plays the server on one end of a pair of memory streams, with a real client Connection on the
 * other. send() writes raw bytes to the client; frames() gathers what the client wrote until it
 * falls silent, cuts that into frames and describes each as text. The bytes, the position and the
 * header decoder are kept between calls, so a frame is told once and the decoder's table stays in
 * step with the client's. fetch() runs a request as its own task, so that a test can answer it by
 * hand meanwhile.
 */
#include "http2/test_server.h"

#include <fmt/format.h>

#include "async/memory_stream.h"
#include "async/time.h"
#include "hpack/decoder.h"
#include "text/bytes.h"
#include "text/hex.h"

namespace http2 {

struct TestServer::Received {
  std::string describe(FrameHeader header, Bytes payload);
  std::string fields(Bytes fragment, bool is_last);

  std::string bytes;
  // The client begins with the connection preface, which is not a frame, so reading starts behind
  // it.
  std::size_t offset = preface.size();
  hpack::Decoder decoder;
  std::string block;
};

std::string TestServer::Received::fields(Bytes fragment, bool is_last) {
  block += text::characters_of(fragment);
  // A field may be split between frames, so the block is decoded only when it is whole. HEADERS
  // without END_HEADERS is therefore shown without fields, and the last CONTINUATION shows them
  // all.
  if (!is_last) return "";
  std::string text;
  Bytes input = text::bytes_of(block);
  decoder.begin_fragment();
  while (auto field = decoder.next(input).value())
    text += fmt::format(" {}={}", field->name, field->value.substr(0, 40));
  block.clear();
  return text;
}

std::string TestServer::Received::describe(FrameHeader header, Bytes payload) {
  const auto [type, flags, id] = header;
  // The same bit means END_STREAM on DATA and HEADERS but ACK on SETTINGS and PING, so one test
  // serves all four.
  const bool has_flag = flags & flag::end_stream;
  switch (type) {
    case FrameType::data:
      return fmt::format("DATA {} {}{}", id, payload.size(), has_flag ? " END" : "");
    case FrameType::headers:
    case FrameType::continuation:
      return fmt::format("{} {}{}{}", type == FrameType::headers ? "HEADERS" : "CONTINUATION", id,
                         fields(payload, flags & flag::end_headers), has_flag ? " END" : "");
    case FrameType::reset:
      return fmt::format("RESET {} {}", id, to_debug(Reason{read_number(payload)}));
    case FrameType::settings:
      return "SETTINGS " + (has_flag ? "ACK" : text::to_hex(payload));
    case FrameType::ping:
      return fmt::format("{} {}", has_flag ? "PONG" : "PING", text::characters_of(payload));
    case FrameType::go_away:
      // The first four bytes are the last stream's id, which is left out; the code follows.
      return "GOAWAY " + to_debug(Reason{read_number(payload.subspan(4, 4))});
    case FrameType::window_update:
      return fmt::format("WINDOW {} {}", id, read_number(payload));
    default:
      return "unexpected frame";
  }
}

TestServer::TestServer(const Config& config) : received_(std::make_shared<Received>()) {
  auto [near, far] = async::memory_streams(1 << 18);
  stream = std::move(near);
  client = Connection::start(std::move(far), config);
}

async::Task<> TestServer::greet(Settings settings) {
  std::string bytes;
  write_settings(bytes, settings);
  write_frame(bytes, {FrameType::settings, flag::ack});
  co_await send(std::move(bytes));
  // Dropping the result is what forgets: the offset has moved past those frames, and their headers
  // have gone through the decoder.
  co_await frames();
}

async::Task<> TestServer::send(std::string bytes) {
  std::ignore = co_await stream->write_all(bytes);
}

async::Task<std::vector<std::string>> TestServer::frames() {
  std::vector<std::uint8_t> buffer(65536);
  bool is_closed = false;
  // A second without bytes ends the loop with the connection still open. A failed read counts as
  // closed, just like one of 0 bytes.
  while (auto count = co_await async::timeout(std::chrono::seconds(1), stream->read(buffer))) {
    is_closed = count->value_or(0) == 0;
    if (is_closed) break;
    received_->bytes += text::characters_of(std::span(buffer).first(**count));
  }
  std::vector<std::string> all;
  while (received_->offset < received_->bytes.size()) {
    const Bytes bytes = text::bytes_of(received_->bytes).subspan(received_->offset);
    // The length is in the first three bytes: a payload of 5 makes a frame of 9 + 5 = 14 bytes.
    // This counts on the frame having arrived whole.
    const Bytes payload = bytes.subspan(frame_header_size, read_number(bytes.first(3)));
    all.push_back(received_->describe(
        {FrameType{bytes[3]}, bytes[4], read_number(bytes.subspan(5, 4))}, payload));
    received_->offset += frame_header_size + payload.size();
  }
  if (is_closed) all.emplace_back("closed");
  co_return all;
}

async::TaskHandle<std::string> TestServer::fetch(http::Request request) {
  // The task comes in as a parameter, which the coroutine's frame keeps; a capture would go with
  // the lambda when fetch() returns.
  constexpr auto outcome_of = [](auto sending) static -> async::Task<std::string> {
    auto response = co_await std::move(sending);
    if (!response) co_return response.error().to_text();
    auto body = co_await response->body.read_to_end(1 << 24);
    if (!body) co_return body.error().to_text();
    // Only names are added, so a body "hi" with a trailer `sum` gives "200 hi sum".
    for (const http::Header& trailer : response->body.trailers()) *body += " " + trailer.name;
    co_return response->status.to_debug() + " " + *body;
  };
  return async::spawn("request", outcome_of(client->send(std::move(request))));
}

}  // namespace http2
