/*
 * Tests one end of HTTP/3 against a peer played by hand: a Scene joins two QUIC ends by a test
 * link, runs HTTP/3 on one, and lets the test write raw hex on the other. The link has to run
 * before written bytes can be polled, which write() and reset() see to. The tests check the bytes
 * sent, the events polled, the errors and the number of streams kept.
 */
#include "corvel_h3/connection.h"

#include <gmock/gmock.h>

#include "corvel/test_link.h"
#include "text/bytes.h"
#include "text/hex.h"

namespace corvel_h3 {
namespace {

using namespace std::chrono_literals;
using corvel::Shutdown;

const Headers get = {{":method", "GET"}};
const Headers ok = {{":status", "200"}};

corvel::Config plain(bool is_server) {
  corvel::Config config = corvel::test_config(is_server);
  config.grease = false;
  return config;
}

// One end speaks HTTP/3, and the test writes the bytes of the other.
class Scene {
 public:
  // A client scene starts with GET on stream 0, whose sending side stays open; a server scene
  // starts with no request. HTTP/3 comes after the handshake, which with_transport() needs of a
  // client. Tests of limits count on the section size of 100.
  explicit Scene(bool is_server, const corvel::Config& client = plain(false),
                 const corvel::Config& server = plain(true))
      : link(client, server), is_server_(is_server) {
    EXPECT_TRUE(link.handshake());
    h3.emplace(
        Connection::with_transport(ours(), {.settings = {.max_field_section_size = 100}}).value());
    if (!is_server) EXPECT_EQ(h3->send_request(ours(), get, false), 0u);
    link.run_for(100ms);
  }

  corvel::Connection& ours() { return is_server_ ? link.server() : link.client(); }
  corvel::Connection& theirs() { return is_server_ ? link.client() : link.server(); }
  // Stream ids of one kind are 4 apart: in a client scene index 0 is 3 and index 1 is 7.
  std::uint64_t their_uni(int index) const { return (is_server_ ? 2 : 3) + 4 * index; }

  void write(std::uint64_t id, std::string_view hex, bool fin = false) {
    EXPECT_TRUE(theirs().stream_send(id, text::from_hex(hex).value(), fin));
    link.run_for(100ms);
  }
  void reset(std::uint64_t id) {
    EXPECT_TRUE(theirs().stream_shutdown(id, Shutdown::Write, 9));
    link.run_for(100ms);
  }
  std::string read(std::uint64_t id) {
    link.run_for(100ms);
    std::vector<std::uint8_t> bytes(20'000);
    bytes.resize(theirs().stream_recv(id, bytes).value_or(corvel::StreamRead()).size);
    return text::to_hex(bytes);
  }

  // All events, with a body in place of `Data`.
  std::string events() {
    // The index is Event::Kind, so the order must match; the name for `Data` is not looked up.
    constexpr std::string_view names[] = {"headers", "", "finished", "reset", "priority", "goaway"};
    std::string all;
    while (auto event = h3->poll(ours())) {
      if (event->kind != Event::Data) all += "<" + std::string(names[event->kind]) + ">";
      std::array<char, 3> piece;
      while (event->kind == Event::Data) {
        auto size = h3->recv_body(ours(), event->id, text::writable_bytes_of(piece));
        if (!size) break;
        all.append(piece.data(), *size);
      }
    }
    return all;
  }

  corvel::TestLink link;
  std::optional<Connection> h3;

 private:
  bool is_server_;
};

TEST(Connection, NeedsTheHandshake) {
  corvel::TestLink link;
  EXPECT_EQ(Connection::with_transport(link.client(), {}).error(), Error::InternalError);
}

TEST(Connection, OpensItsStreams) {
  Scene scene(false);
  // The control stream: type 0, then SETTINGS of 8 bytes, in which 0x4064 is the limit of 100 as a
  // two-byte varint and 3301 turns on HTTP datagrams, as the transport takes them.
  EXPECT_EQ(scene.read(2),
            "00"
            "0408"
            "064064"
            "427601"
            "3301");
  EXPECT_EQ(scene.read(6), "02");
  EXPECT_EQ(scene.read(10), "03");
  EXPECT_EQ(scene.read(0), "01030000d1");
  EXPECT_TRUE(scene.h3->send_goaway(scene.ours(), 8));
  EXPECT_EQ(scene.read(2), "070100");
}

TEST(Connection, GreasesOnce) {
  Scene scene(false, corvel::test_config(false));
  const std::string grease = text::to_hex(text::bytes_of("ignore this stream"));
  EXPECT_THAT(scene.read(14), testing::EndsWith(grease));
  // 0x12 is the length of the text, 18 bytes. The grease frame goes ahead of the first request's
  // headers only; what comes before its length is not checked.
  EXPECT_THAT(scene.read(0), testing::EndsWith("12" + grease + "01030000d1"));
  EXPECT_EQ(scene.h3->send_request(scene.ours(), get, true), 4u);
  EXPECT_EQ(scene.read(4), "01030000d1");
}

TEST(Connection, ReadsAResponseHoweverItIsCut) {
  // HEADERS, DATA `abc`, an unknown frame of one byte, an empty DATA, `defg` with type and length
  // as two-byte varints, then trailers. A reader must pass over the third and fourth without
  // ending the body.
  const std::string whole =
      "01030000d9"
      "0003616263"
      "210100"
      "0000"
      "40004004"
      "64656667"
      "01030000c2";
  // Steps count hex digits, so they must be even: 2 writes one byte at a time, 14 writes seven,
  // and the last all 28 at once.
  for (std::size_t step : {std::size_t{2}, std::size_t{6}, std::size_t{14}, whole.size()}) {
    Scene scene(false);
    std::string events;
    for (std::size_t at = 0; at < whole.size(); at += step) {
      scene.write(0, whole.substr(at, step), at + step >= whole.size());
      events += scene.events();
    }
    EXPECT_EQ(events, "<headers>abcdefg<headers><finished>") << step;
    // The request's own side is still open, so the entry stays until the empty body with `fin`
    // ends it.
    EXPECT_EQ(scene.h3->stream_count(), 1u);
    EXPECT_EQ(scene.h3->send_body(scene.ours(), 0, {}, true), 0u);
    EXPECT_EQ(scene.h3->stream_count(), 0u);
  }
}

TEST(Connection, AResetIsToldOnceWhereverItComes) {
  // In turn: inside a frame header, inside the HEADERS payload, between frames, inside DATA, and
  // inside an unknown frame.
  for (std::string before : {"01", "010300", "01030000d9",
                             "01030000d9"
                             "000561",
                             "01030000d9"
                             "210561"}) {
    Scene scene(false);
    scene.write(0, before);
    scene.events();
    scene.reset(0);
    EXPECT_EQ(scene.h3->poll(scene.ours())->error_code, 9u) << before;
    EXPECT_EQ(scene.events(), "");
    EXPECT_FALSE(scene.ours().local_error());
  }
}

TEST(Connection, ForgetsStreamsThatSayNothing) {
  Scene scene(false);
  // An unknown stream type, then two streams that end or are reset in the middle of a two-byte
  // type. The one left in the table is the request.
  scene.write(scene.their_uni(0), "21ffff");
  scene.write(scene.their_uni(1), "40", true);
  scene.write(scene.their_uni(2), "40");
  scene.reset(scene.their_uni(2));
  EXPECT_EQ(scene.events(), "");
  EXPECT_EQ(scene.h3->stream_count(), 1u);
  auto capacity = [&] { return scene.theirs().stream_capacity(scene.their_uni(0)); };
  corvel::Result<std::size_t> last;
  // The stop for the unknown stream takes time to reach the peer; its code 0x100 is H3_NO_ERROR.
  EXPECT_TRUE(scene.link.run_until([&] { return !(last = capacity()); }));
  EXPECT_EQ(last.error(), corvel::Error(corvel::Error::StreamStopped, 0x100));
}

TEST(Connection, ClosesOnWhatThePeerMustNotSend) {
  enum Role { client, server };
  enum Place { first_uni, second_uni, request, their_bidi };
  struct Case {
    Role role;
    Place place;  // the second comes after a control stream
    std::string bytes;
    std::uint64_t code;
    std::string reason;
    bool fin = false;
  };
  const std::string control = "000400";
  const std::string headers = "01030000d1";
  // The bytes on a unidirectional stream start with its type, so `00070100` is a control stream
  // whose first frame is GOAWAY and not SETTINGS. Some sizes sit past a limit: 0x4097 claims 151
  // bytes where the section size of 100 allows 150, and three fields of `:method: GET` count 3 *
  // (7 + 3 + 32) = 126. In the last case 0x4194 is stream 404, the 102nd request.
  const Case cases[] = {
      {client, first_uni, "01", 0x103, "Received push stream."},
      {client, their_bidi, headers, 0x103, "Received a bidirectional stream."},
      {client, second_uni, "00", 0x103, "Received multiple control streams"},
      {client, first_uni, control, 0x104, "Critical stream closed.", true},
      {client, first_uni, "02aa", 0x104, "Critical stream closed.", true},
      {client, first_uni, "00070100", 0x10a, "Error handling frame."},
      {client, first_uni, control + "0000", 0x105, "Unexpected frame type 0"},
      {client, first_uni, control + "0400", 0x105, "Unexpected frame type 4"},
      {client, first_uni, "0004020200", 0x109, "Error handling frame."},
      {client, first_uni, "0004020802", 0x109, "Error handling frame."},
      {client, first_uni, "00040106", 0x999, "Error handling frame."},
      {client, first_uni, "00044101", 0x106, ""},
      {client, first_uni, control + "0700", 0x106, ""},
      {client, first_uni, control + "070101", 0x108,
       "GOAWAY received with ID of non-request stream"},
      {client, first_uni, control + "070104070108", 0x108,
       "GOAWAY received with ID larger than previously received"},
      {client, first_uni, control + "0d0100", 0x105, "MAX_PUSH_ID received by client"},
      {client, first_uni, control + "800f07000100", 0x105, "PRIORITY_UPDATE received by client"},
      {client, request, "070100", 0x105, "Unexpected frame type 7"},
      {client, request, "014097", 0x107, ""},
      {client, request, "2181000000", 0x107, ""},
      {client, request, "01050000d1d1d1", 0x107, "Error parsing headers."},
      {client, request, "0103000091", 0x200, "Error parsing headers."},
      {client, request, headers + "000261", 0x106, "Stream ended within a frame.", true},
      {client, request, headers + "00", 0x106, "Stream ended within a frame.", true},
      {server, request, "000161", 0x105, "Unexpected frame type 0"},
      {server, request, headers + "000161" + headers + "000161", 0x105, "Unexpected frame type 0"},
      {server, request, headers + headers + headers, 0x105, "Too many HEADERS frames"},
      {server, request, "050100", 0x105, "PUSH_PROMISE received by server"},
      {server, first_uni, control + "0d01020d0101", 0x108, "MAX_PUSH_ID reduced limit"},
      {server, first_uni, control + "800f07000101", 0x105,
       "PRIORITY_UPDATE for request stream type with wrong ID"},
      {server, first_uni, control + "800f0700024194", 0x108,
       "PRIORITY_UPDATE for request stream beyond max streams limit"}};
  for (const Case& one : cases) {
    Scene scene(one.role == server);
    if (one.place == second_uni) scene.write(scene.their_uni(0), control);
    // The enum's values serve as stream indexes, so first_uni must be 0 and second_uni 1.
    const std::uint64_t id = one.place == request      ? 0
                             : one.place == their_bidi ? 1
                                                       : scene.their_uni(one.place);
    scene.write(id, one.bytes, one.fin);
    EXPECT_FALSE(scene.events().contains("<finished>"));
    EXPECT_EQ(scene.ours().local_error(), (corvel::ConnectionError{true, one.code, one.reason}))
        << one.bytes;
  }
}

TEST(Connection, CriticalStreamsMayNotBeReset) {
  Scene scene(false);
  scene.write(scene.their_uni(0), "000400");
  scene.events();
  scene.reset(scene.their_uni(0));
  EXPECT_EQ(scene.h3->poll(scene.ours()).error(), Error::ClosedCriticalStream);
}

TEST(Connection, DatagramsNeedTheTransportsConsent) {
  corvel::Config server = plain(true);
  server.enable_dgram(false, 0, 0);
  Scene scene(false, plain(false), server);
  // The server's SETTINGS claim datagrams though its transport parameters refuse them.
  scene.write(scene.their_uni(0), "0004023301");
  EXPECT_EQ(scene.h3->poll(scene.ours()).error(), Error::SettingsError);
}

TEST(Connection, TellsOfAPriorityOnceUntilItIsTaken) {
  Scene scene(true);
  // Both updates are for stream 4, which has not been opened; the second replaces `a` before
  // anyone takes it.
  scene.write(scene.their_uni(0),
              "000400"
              "800f0700020461"
              "800f0700020462");
  EXPECT_EQ(scene.events(), "<priority>");
  EXPECT_EQ(scene.h3->take_last_priority_update(4), "b");
}

TEST(Connection, SendsWhatFitsAndNoHalfSection) {
  corvel::Config server = plain(true);
  server.set_initial_max_stream_data_bidi_remote(4005);
  Scene scene(false, plain(false), server);
  auto& quic = scene.ours();
  EXPECT_EQ(scene.h3->send_body(quic, 0, {}, false).error(), Error::Done);
  // The request's headers took 5 of the 4005 bytes, and the DATA frame needs 1 for its type and 2
  // for its length: 4005 - 5 - 3 = 3997.
  EXPECT_EQ(scene.h3->send_body(quic, 0, std::vector<std::uint8_t>(10'000), true), 3997u);
  EXPECT_EQ(scene.h3->send_body(quic, 0, text::bytes_of("x"), true).error(), Error::Done);
  EXPECT_EQ(scene.h3->send_additional_headers_with_priority(quic, 0, ok, {}, true, false).error(),
            Error::StreamBlocked);
  // Reading frees the window, but the peer's credit arrives only when the link runs; until then
  // stream 0 must not be writable.
  EXPECT_EQ(scene.read(0).size(), 2 * 4005u);

  while (auto id = quic.stream_writable_next()) EXPECT_NE(id, 0u);
  scene.link.run_for(100ms);
  EXPECT_EQ(quic.stream_writable_next(), 0u);
  // A client has no informational response to follow, so more headers must be trailers, and after
  // those no body may go.
  EXPECT_EQ(scene.h3->send_additional_headers_with_priority(quic, 0, ok, {}, false, false).error(),
            Error::FrameUnexpected);
  EXPECT_TRUE(scene.h3->send_additional_headers_with_priority(quic, 0, ok, {}, true, false));
  EXPECT_EQ(scene.h3->send_body(quic, 0, text::bytes_of("x"), true).error(),
            Error::FrameUnexpected);
  EXPECT_EQ(scene.read(0), "01030000d9");
}

}  // namespace
}  // namespace corvel_h3
