// Tests what a server may and may not send, by the sections of RFC 9113. Each case meets a client
// whose request on stream 1 waits for its response.

#include <gmock/gmock.h>

#include "async/testing.h"
#include "async/time.h"
#include "http2/test_frames.h"
#include "http2/test_server.h"

namespace http2 {
namespace {

using namespace std::chrono_literals;
using namespace std::string_literals;
using namespace test_frames;
using testing::Contains;
using testing::ElementsAre;
using testing::EndsWith;
using testing::StartsWith;
using enum FrameType;
using test_frames::frame;

constexpr FrameType unknown{99};
// The top bit of a stream identifier or a window increment, which the receiver ignores:
// `answer(reserved_bit | 1)` is for stream 1, and `window(1, reserved_bit)` is an increment of 0
// and thus an error.
constexpr std::uint32_t reserved_bit = 1u << 31;

ASYNC_TEST(Conformance, EndsOnViolationsOfTheProtocol) {
  const std::string protocol = "PROTOCOL_ERROR";
  // A block without END_HEADERS. Until it is finished, nothing but a CONTINUATION of stream 1 may
  // follow, not even a frame of unknown type.
  const std::string open_block = frame(headers, 0, 1, status_200);
  const std::string full = std::string(16384, 'x');
  // An HPACK integer that fills its prefix goes on in groups of seven bits, lowest first. So
  // `\x3f\xe2\x1f` asks for a table of 31 + 98 + 31 * 128 = 4097 bytes, one above the default, and
  // `\xbe` is index 62, the first dynamic entry, while the table is still empty. In the last case
  // `\x7f\xff\x7f` announces a string of 127 + 127 + 127 * 128 = 16510 bytes, of which the
  // CONTINUATION brings 16384. Six CONTINUATIONs that leave the block open are refused;
  // `TellsHowAResponseEnded` gets through with six, as the last one ends it.
  const std::pair<std::string, std::string> cases[] = {
      // 4.2, sizes. Only a frame that is too large is a FRAME_SIZE_ERROR.
      {head(1) + frame(data, 0, 1, full + "x"), "FRAME_SIZE_ERROR"},
      {head(1, full + "x"), "FRAME_SIZE_ERROR"},
      {frame(unknown, 0, 0, full + "x"), "FRAME_SIZE_ERROR"},
      // 4.3, blocks that cannot be decoded, or are interrupted.
      {head(1, "\x80"), protocol},
      {head(1, "\xbe"), protocol},
      {head(1, "\x40\x05"), protocol},
      {head(1, status_200 + "\x20"), protocol},
      {head(1, "\x3f\xe2\x1f" + status_200), protocol},
      {open_block + frame(continuation, flag::end_headers, 1, "\x40"), protocol},
      {open_block + frame(priority, 0, 1, "12345"), protocol},
      {open_block + frame(data, 0, 1), protocol},
      {open_block + frame(ping, 0, 0, "12345678"), protocol},
      {open_block + frame(unknown, 0, 1), protocol},
      {open_block + head(1), protocol},
      // 5.1, streams that are idle, or that only a push could open.
      {frame(data, 0, 3), protocol},
      {head(2), protocol},
      {head(3), protocol},
      {reset_with(Reason::cancel, 2), protocol},
      {reset_with(Reason::cancel, 3), protocol},
      {window(3, 1), protocol},
      {frame(priority, 0, 3, number(3) + "w"), protocol},
      // 6.1 and 6.2
      {frame(data, 0, 0), protocol},
      {frame(data, 0, 1), protocol},
      {head(1, field(":status", "100")) + frame(data, 0, 1), protocol},
      {head(1) + frame(data, flag::padded, 1), protocol},
      {head(1) + frame(data, flag::padded, 1, "\1"), protocol},
      {head(0), protocol},
      {frame(headers, flag::padded, 1, "\2" + status_200), protocol},
      {frame(headers, flag::priority, 1, "1234"), protocol},
      {frame(headers, flag::padded | flag::priority, 1, "\1" + number(0) + "w"), protocol},
      // 6.3 and 6.4
      {frame(priority, 0, 0, "12345"), protocol},
      {frame(priority, 0, 1, "1234"), protocol},
      {reset_with(Reason::cancel, 0), protocol},
      {frame(reset, 0, 1, "123"), protocol},
      {frame(reset, 0, 1, "12345"), protocol},
      // 6.5 and 6.6
      {frame(settings, flag::ack, 0), protocol},
      {frame(settings, flag::ack, 0, "123456"), protocol},
      {frame(settings, 0, 1), protocol},
      {frame(settings, 0, 0, "1234567"), protocol},
      {setting(2, 2), protocol},
      {setting(4, largest_window + 1), protocol},
      {setting(5, default_frame_size - 1), protocol},
      {setting(5, largest_frame_size + 1), protocol},
      {setting(8, 2), protocol},
      {frame(push_promise, flag::end_headers, 1, number(2) + "\x82"), protocol},
      // 6.7 to 6.9
      {frame(ping, 0, 1, "12345678"), protocol},
      {frame(ping, 0, 0, "1234567"), protocol},
      {frame(go_away, 0, 0, "1234567"), protocol},
      {go_away_after(1) + go_away_after(3), protocol},
      {window(0, 0), protocol},
      {window(1, reserved_bit), protocol},
      {frame(window_update, 0, 0, "123"), protocol},
      {window(0, largest_window), "FLOW_CONTROL_ERROR"},
      // 6.10
      {frame(continuation, flag::end_headers, 1), protocol},
      {head(1) + frame(continuation, flag::end_headers, 1), protocol},
      {open_block + times(2, frame(continuation, flag::end_headers, 1)), protocol},
      {open_block + frame(continuation, flag::end_headers, 0), protocol},
      {open_block + frame(continuation, flag::end_headers, 3), protocol},
      // 8.2.1 and 8.3: what the decoder refuses cannot enter its table, so it costs the connection.
      {head(1, status_200 + field("Upper", "x")), protocol},
      {head(1, status_200 + field("a:b", "x")), protocol},
      {head(1, status_200 + field("", "x")), protocol},
      {head(1, status_200 + field("a", "x\r\nb: y")), protocol},
      {head(1, status_200 + field("a", "\0"s)), protocol},
      {head(1, status_200 + field(":unknown", "x")), protocol},
      {head(1, field(":status", "2000")), protocol},
      // 10.5.1
      {open_block + times(6, frame(continuation, 0, 1)), "ENHANCE_YOUR_CALM"},
      {frame(headers, 0, 1, times(400, status_200) + "\x04\x7f\xff\x7f") +
           frame(continuation, 0, 1, full),
       "COMPRESSION_ERROR"},
  };
  for (const auto& [bytes, reason] : cases) {
    SCOPED_TRACE(testing::PrintToString(bytes.substr(0, 40)));
    TestServer server;
    auto fetching = server.fetch(request());
    co_await server.greet();
    co_await server.send(bytes);
    EXPECT_THAT(co_await server.frames(), ElementsAre("GOAWAY " + reason, "closed"));
    EXPECT_THAT((co_await fetching.wait()).value(),
                testing::HasSubstr("connection error detected: "));
    // `closed` completes with the engine's outcome, which is a failure here. After an orderly end,
    // as in `GoesAwayInTwoSteps`, it reads as true.
    EXPECT_FALSE(co_await server.client->closed());
  }
}

ASYNC_TEST(Conformance, WantsSettingsFirst) {  // 3.4
  // There is no greeting, so these bytes are the first from the server. Neither an acknowledgement
  // nor an unknown frame can stand in for its SETTINGS. Read as a frame header, the HTTP/1.1
  // answer begins with the length 0x485454 (`HTT`), or 4740180 bytes.
  for (const std::string& bytes : {frame(ping, 0, 0, "12345678"), frame(settings, flag::ack, 0),
                                   frame(unknown, 0, 0), "HTTP/1.1 400 Bad Request\r\n\r\n"s}) {
    TestServer server;
    co_await server.send(bytes);
    EXPECT_THAT(co_await server.frames(), Contains("closed"));
    EXPECT_FALSE(co_await server.client->closed());
  }
}

// Whole and byte by byte. The connection goes on, and the client says no more than is listed.
ASYNC_TEST(Conformance, AcceptsWhatIsAllowed) {
  struct Case {
    std::string bytes;
    std::vector<std::string> replies = {};
    // Status, body and the names of the trailers, parted by spaces: `200  sum` has an empty body
    // and the trailer `sum`, and `304 ` has neither.
    std::string outcome = "200 hi";
  };
  const std::string hi = frame(data, flag::end_stream, 1, "hi");
  const std::string full(default_frame_size, 'x');
  // The five bytes of a priority: the exclusive bit, a dependency on stream 7, which is not open,
  // and a weight. A stream that depends on itself is refused, as the first test shows.
  const std::string depends = number(reserved_bit | 7) + "\xff";
  // Announces content that never comes. With 103, 204 and 304 this is allowed, whereas a 200 with
  // a wrong length has its stream reset in `ResetsOnlyTheStreamOfAMalformedResponse`.
  const std::string length_9 = field("content-length", "9");
  const std::vector<std::string> ack = {"SETTINGS ACK"};
  // One reset is enough for several late frames, as `times(2, hi)` shows. WINDOW_UPDATE, PRIORITY
  // and RST_STREAM for a closed stream get no reply.
  const std::vector<std::string> closed = {"RESET 1 STREAM_CLOSED"};
  // The odd flag bytes set bits that mean nothing for their type. `0xd6` on HEADERS has
  // END_HEADERS (4) but not END_STREAM (1), PADDED (8) or PRIORITY (32); `0xf7` on DATA has
  // END_STREAM but not PADDED; `0xfe` lacks the ACK bit (1), and `0x29` on a CONTINUATION lacks
  // END_HEADERS. `\x20\x3f\xe1\x1f` sets the table to 0 and then to 31 + 97 + 31 * 128 = 4096,
  // which is just allowed. Adding `largest_window - default_window` fills the connection window to
  // its exact maximum.
  const Case cases[] = {
      // 4.1, 4.2 and 5.5: unknown types and flags, the reserved bit, the largest frame.
      {frame(unknown, 0xff, 0, full) + frame(unknown, 0, 7) + head(1) + frame(unknown, 0, 1) + hi},
      {frame(headers, 0xd6, 1, status_200) + frame(data, 0xf7, 1, "hi")},
      {answer(reserved_bit | 1)},
      {head(1) + frame(data, flag::end_stream, 1, full), {}, "200 " + full},
      // 4.3.1: the table shrinks and grows.
      {head(1, "\x20\x3f\xe1\x1f" + status_200) + hi},
      // 5.1: frames for a stream that has closed.
      {answer(1) + window(1, 1) + frame(priority, 0, 1, depends) + reset_with(Reason::cancel)},
      {answer(1) + times(2, hi), closed},
      {answer(1) + head(1), closed},
      {reset_with(Reason::cancel) + answer(1), closed,
       "http2 error: stream error received: stream no longer needed"},
      // 6.1 to 6.3: padding and priorities, which open no stream.
      {head(1) + frame(data, flag::padded, 1, "\0h"s) + frame(data, flag::padded, 1, "\1\0"s) +
       frame(data, flag::padded, 1, "\xffi" + std::string(255, 0)) +
       frame(data, flag::end_stream, 1)},
      {frame(headers, flag::padded | flag::priority | flag::end_headers, 1,
             "\1" + depends + status_200 + '\0') +
       hi},
      {frame(priority, 0, 1, depends) + frame(priority, 0, 2, depends) +
       frame(priority, 0, 99, depends) + answer(1)},
      // 6.5
      {frame(settings, 0xfe, 0) + answer(1), ack},
      {setting(7, 1) + answer(1), ack},
      {setting(1, 0xffff'ffff) + answer(1), ack},
      {setting(3, 0) + answer(1), ack},
      {setting(4, largest_window) + answer(1), ack},
      {setting(5, largest_frame_size) + answer(1), ack},
      {setting(6, 0) + answer(1), ack},
      // 6.7 and 6.9. A stream that has sent all has no more use for its window.
      {frame(ping, 0xfe, 0, "12345678") + answer(1), {"PONG 12345678"}},
      {frame(ping, flag::ack, 0, "12345678") + answer(1)},
      {window(0, reserved_bit | (largest_window - default_window)) + answer(1)},
      {times(2, window(1, largest_window)) + answer(1)},
      // 6.10
      {frame(headers, 0, 1) + frame(continuation, 0x29, 1, status_200) +
       frame(continuation, flag::end_headers, 1) + hi},
      // 8.1: interim responses and trailers.
      {head(1, field(":status", "100")) + head(1, field(":status", "103") + length_9) + answer(1)},
      {head(1) + frame(data, 0, 1, "hi") + head(1, "", true)},
      {head(1) + frame(headers, flag::end_stream, 1) +
           frame(continuation, flag::end_headers, 1, field("sum", "1")),
       {},
       "200  sum"},
      // 8.1.1: a length leaves out the padding, and may be that of content which is not sent.
      {head(1, status_200 + times(2, field("content-length", "2"))) +
       frame(data, flag::padded | flag::end_stream, 1, "\1hi\0"s)},
      {head(1, "\x8b" + length_9, true), {}, "304 "},
      {head(1, "\x8b" + length_9) + frame(data, flag::end_stream, 1), {}, "304 "},
      {head(1, "\x89" + length_9) + head(1, field("sum", "1"), true), {}, "204  sum"},
      // 8.2
      {head(1, status_200 + field("te", "trailers") + field("a", "") + field("a", "\xff\t!")) + hi},
  };
  for (const auto& [bytes, replies, outcome] : cases) {
    for (const std::size_t step : {bytes.size(), 1uz}) {
      SCOPED_TRACE(testing::PrintToString(bytes.substr(0, 40)));
      TestServer server;
      auto fetching = server.fetch(request());
      co_await server.greet();
      for (std::size_t sent = 0; sent < bytes.size(); sent += step) {
        co_await server.send(bytes.substr(sent, step));
        // Lets the client take each piece by itself, so that in steps of one byte it meets frames
        // cut at every place.
        co_await async::sleep(1ms);
      }
      EXPECT_EQ((co_await fetching.wait()).value(), outcome);
      EXPECT_EQ(co_await server.frames(), replies);
      EXPECT_TRUE(server.client->is_usable());
    }
  }
}

// 5.1: the server has ended its side, and ours is still open. The response stays whole.
ASYNC_TEST(Conformance, RefusesFramesBehindTheEndOfAResponse) {
  // DATA, or HEADERS with END_STREAM, ends the connection here, and HEADERS without it just the
  // stream. Once the request has been sent whole, such late frames draw STREAM_CLOSED instead, as
  // `AcceptsWhatIsAllowed` shows.
  const std::pair<std::string, std::string> cases[] = {
      {frame(data, 0, 1, "more"), "GOAWAY PROTOCOL_ERROR"},
      {head(1, "", true), "GOAWAY PROTOCOL_ERROR"},
      {head(1, ""), "RESET 1 PROTOCOL_ERROR"},
  };
  for (const auto& [bytes, reply] : cases) {
    TestServer server;
    // The greeting has to come first: its window of 0 keeps the client from sending the body, so
    // the request is still open when the response ends.
    co_await server.greet({.initial_window_size = 0});
    auto fetching = server.fetch(request(http::Method::post(), "held back"s));
    // Lets the request go out, since an answer on a stream that is still idle would be an error of
    // its own.
    co_await server.frames();
    co_await server.send(answer(1) + bytes);
    EXPECT_THAT(co_await server.frames(), Contains(reply));
    EXPECT_EQ((co_await fetching.wait()).value(), "200 hi");
  }
}

ASYNC_TEST(Conformance, GoesAwayInTwoSteps) {  // 6.8
  TestServer server;
  co_await server.greet();
  auto first = server.fetch(request());
  co_await server.frames();
  auto second = server.fetch(request());
  co_await server.frames();
  // With the reserved bit ignored, the last stream is the highest possible one, so both requests
  // go on. The PING marks the moment: once its answer is there, the GOAWAY before it has been
  // handled.
  co_await server.send(go_away_after(reserved_bit | largest_stream_id) +
                       frame(ping, 0, 0, "12345678"));
  EXPECT_THAT(co_await server.frames(), ElementsAre("PONG 12345678"));
  EXPECT_FALSE(server.client->is_usable() || second.ended());

  // Stream 3, the second request, is above the new limit of 1 and fails with the reason NO_ERROR,
  // while stream 1 may still finish.
  co_await server.send(go_away_after(1) + answer(1));
  EXPECT_EQ((co_await first.wait()).value(), "200 hi");
  EXPECT_THAT((co_await second.wait()).value(), EndsWith("received: not a result of an error"));
  EXPECT_THAT(co_await server.frames(), ElementsAre("GOAWAY NO_ERROR", "closed"));
  EXPECT_TRUE(co_await server.client->closed());
}

ASYNC_TEST(Conformance, ResetsOnlyTheStreamOfAMalformedResponse) {
  // A literal with a new name, `a: b`. The string is split because a hex escape takes all hex
  // digits behind it: `\x01a` would be the one byte 0x1a.
  const std::string entry =
      "\x40\x01"
      "a\x01"
      "b";  // enters the table
  const std::string length_2 = status_200 + field("content-length", "2");
  // Each case carries `entry`, which must enter the table although the response is refused. With
  // `times(500, "\xbe")` the block is small, but every index stands for `a: b`, which counts 1 + 1
  // + 32 = 34 bytes: 500 of them make 17000, more than the default `max_header_list_size` of
  // 16384.
  const std::string cases[] = {
      head(1, entry),
      head(1, entry + status_200),
      head(1, status_200 + status_200 + entry),
      head(1, status_200 + field("connection", "x") + entry),
      frame(headers, 0, 1, status_200 + field("te", "x")) +
          frame(continuation, flag::end_headers, 1, entry),
      frame(headers, flag::priority | flag::end_headers, 1, number(1) + "w" + status_200 + entry),
      head(1, status_200 + entry + times(500, "\xbe")),
      head(1, field(":status", "100") + entry, true),
      head(1, status_200 + field("content-length", "+2") + entry),
      head(1, length_2 + field("content-length", "3") + entry),
      head(1, length_2 + entry, true),
      head(1, length_2 + entry) + frame(data, 0, 1, "abc"),
      head(1, length_2 + entry) + frame(data, flag::end_stream, 1, "a"),
      head(1, length_2) + head(1, entry, true),
      head(1) + head(1, entry),
      head(1) + head(1, status_200 + entry, true),
      head(1, status_200 + entry) + frame(priority, 0, 1, number(1) + "w"),
  };
  for (const std::string& bytes : cases) {
    SCOPED_TRACE(testing::PrintToString(bytes.substr(0, 40)));
    TestServer server;
    auto first = server.fetch(request());
    co_await server.greet();
    auto second = server.fetch(request());
    co_await server.frames();
    // The late DATA for stream 1 is to be dropped without a reply. On stream 3 the trailers are
    // the single byte `\xbe`, index 62, which gives `a: b` only if the refused block was decoded
    // to its end; with an empty table it would cost the connection.
    co_await server.send(bytes + frame(data, 0, 1, "late") + head(3) + head(3, "\xbe", true));
    EXPECT_THAT(co_await server.frames(), ElementsAre("RESET 1 PROTOCOL_ERROR"));
    EXPECT_THAT((co_await first.wait()).value(),
                EndsWith("stream error detected: unspecific protocol error detected"));
    EXPECT_EQ((co_await second.wait()).value(), "200  a");
  }
}

ASYNC_TEST(Conformance, TellsHowAResponseEnded) {
  const std::string body = "error reading a body from connection: ";
  const std::string hi = frame(data, flag::end_stream, 1, "hi");
  const std::string begun = head(1) + frame(data, 0, 1, "h");
  // The first case cuts the status in two. Its HEADERS payload is the pad length 2, the name of
  // index 8 (`:status`), the value length 3, `4` and the padding `pp`; the last CONTINUATION
  // brings `04`. The literal is split before the `4` because `\34` would be one octal escape.
  // Further down, a stream that ends inside a DATA frame reads like one that ends between two.
  const std::pair<std::string, std::string> cases[] = {
      {frame(headers, flag::padded | flag::end_stream, 1,
             "\2\x08\3"
             "4pp") +
           times(5, frame(continuation, 0, 1)) + frame(continuation, flag::end_headers, 1, "04"),
       "404 "},
      {answer(1) + reset_with(Reason::no_error), "200 hi"},
      {begun + reset_with(Reason::no_error),
       body + "stream error received: not a result of an error"},
      {begun + reset_with(Reason::cancel), body + "stream error received: stream no longer needed"},
      {begun + hi.substr(0, hi.size() - 1), body + "stream closed because of a broken pipe"},
      {begun, body + "stream closed because of a broken pipe"},
      {reset_with(Reason{99}), "http2 error: stream error received: unknown reason"},
      {go_away_after(0, 11, "slow\n"),
       "http2 error: connection error received: detected excessive load generating behavior "
       "(b\"slow\\x0a\")"},
      {go_away_after(1) + answer(1), "200 hi"},
      {"", "connection error: stream closed because of a broken pipe"},
  };
  for (const auto& [bytes, outcome] : cases) {
    TestServer server;
    auto fetching = server.fetch(request());
    co_await server.greet();
    co_await server.send(bytes);
    // Ends the server's side after the bytes. That decides the outcome only where they leave the
    // request open, as with `begun` or no bytes.
    std::ignore = co_await server.stream->shutdown();
    EXPECT_EQ((co_await fetching.wait()).value(), outcome);
    co_await server.frames();
    EXPECT_FALSE(server.client->is_usable());
    // The text comes from `Connection::exchange`, which turns a stream that cannot be opened into
    // `canceled`; the cause follows it, hence `StartsWith`.
    EXPECT_THAT((co_await server.fetch(request()).wait()).value(),
                StartsWith("operation was canceled: connection was not ready"));
  }
}

}  // namespace
}  // namespace http2
