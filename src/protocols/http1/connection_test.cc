#include "http1/connection.h"

#include "async/join.h"
#include "async/memory_stream.h"
#include "async/spawn.h"
#include "async/testing.h"
#include "async/time.h"
#include "text/bytes.h"

namespace {

using namespace std::chrono_literals;
using async::Task;
using Kind = http::Error::Kind;

// A connection, and the test as its server.
struct Wire {
  explicit Wire(http1::Options options = {}, std::size_t capacity = 1 << 20)
      : Wire(async::memory_streams(capacity), options) {}
  Wire(decltype(async::memory_streams()) ends, http1::Options options)
      : client(std::move(ends.first), options), server(std::move(ends.second)) {}

  // Returns what the client has sent, once it has nothing more to do.
  Task<std::string> received() {
    co_await async::sleep(1s);
    std::string bytes(1 << 16, '\0');
    bytes.resize((co_await server->read(text::writable_bytes_of(bytes))).value());
    co_return bytes;
  }
  Task<> answer(std::string bytes, bool then_end) {
    request = co_await received();
    if (co_await server->write_all(bytes) && then_end) std::ignore = co_await server->shutdown();
  }
  // "200 body", or the failure.
  Task<std::string> exchange(http::Request sent, std::string bytes, bool then_end = false) {
    auto serving = async::spawn("server", answer(std::move(bytes), then_end));
    auto response = co_await client.send(std::move(sent));
    if (!response) co_return response.error().to_text();
    auto body = co_await response->body.read_to_end(1 << 20);
    if (!body) co_return body.error().to_text();
    for (const http::Header& trailer : response->body.trailers())
      body->append(" " + trailer.name + "=").append(trailer.values.at(0).bytes());
    co_return response->status.to_debug() + " " + *body;
  }

  http1::Connection client;
  std::unique_ptr<async::ByteStream> server;
  std::string request;
};

class Pieces final : public http::BodySource {
 public:
  explicit Pieces(std::vector<std::string> pieces) : pieces_(std::move(pieces)) {}
  Task<http::Result<http::Chunk>> next() override {
    if (next_ == pieces_.size()) co_return http::Chunk();
    if (pieces_[next_] == "fail") co_return std::unexpected(http::Error(Kind::io, "disk gone"));
    co_return text::bytes_of(pieces_[next_++]);
  }

 private:
  std::vector<std::string> pieces_;
  std::size_t next_ = 0;
};

http::Request post(std::vector<std::string> pieces, std::optional<std::uint64_t> size = {}) {
  auto request = http::Request::create(http::Method::post(), "/up").value();
  request.body = http::Body(std::make_unique<Pieces>(std::move(pieces)), size);
  return request;
}

std::string times(std::size_t count, std::string_view text) {
  std::string all;
  while (count-- > 0) all += text;
  return all;
}

const std::string ok = "HTTP/1.1 200 OK\r\n";
const std::string no_content = "HTTP/1.1 204 No Content\r\n\r\n";
const std::string chunked = ok + "Transfer-Encoding: gzip, Chunked\r\n\r\n";
const std::string body_error = "error reading a body from connection: ";

ASYNC_TEST(Connection, ReadsResponsesHoweverTheyAreCut) {
  const std::pair<std::string, std::string> cases[] = {
      {"\r\n\n" + ok + "Content-Length: 2, 2\r\n\r\nhi", "200 hi"},
      {"HTTP/1.0 404\n\nuntil the end", "404 until the end"},
      {"HTTP/1.1 100 Continue\r\n\r\nHTTP/1.1 103 x\r\nlink: y\r\n\r\n" + no_content, "204 "},
      {"HTTP/1.1 304 \r\nContent-Length: 9\r\n\r\n", "304 "},
      {"HTTP/1.1 204 \xff\r\nTransfer-Encoding: chunked\r\n\r\n", "204 "},
      {"HTTP/1.1 999\r\nContent-Length:\t002 \r\nEmpty:\r\n\r\nhigh", "999 hi"},
      {ok + "Content-Length: x\r\nTransfer-Encoding: gzip\r\nTransfer-Encoding: chunked\r\n\r\n" +
           "02;a=\"b;c\"\r\nhi\r\n000\r\n\r\n",
       "200 hi"},
      {chunked + "2 ;a=b\r\nhe\r\nA\r\n0123456789\r\n0\r\nT: 1\r\nt: 2\r\n\r\n",
       "200 he0123456789 t=2"},
      {ok + "Transfer-Encoding: chunked, gzip\r\nContent-Length: 1\r\n\r\nraw", "200 raw"},
      {ok + times(100, "a: b\r\n") + "\r\n", "200 "},
      {ok + times(101, "a: b\r\n") + "\r\n", "message head is too large"},
      {ok + "Content-Length: 18446744073709551614\r\n\r\n", "message head is too large"},
      {"HTTP/2.0 200 OK\r\n\r\n", "invalid HTTP version parsed"},
      {"HTTP/1.1\r\n\r\n", "invalid HTTP version parsed"},
      {"http/1.1 200 OK\r\n\r\n", "invalid HTTP version parsed"},
      {"HTTP/1.1  200 OK\r\n\r\n", "invalid HTTP status-code parsed"},
      {"HTTP/1.1 200 O\rK\r\n\r\n", "invalid HTTP status-code parsed"},
      {"HTTP/1.1 099 x\r\n\r\n", "invalid HTTP status-code parsed"},
      {"HTTP/1.1 2000\r\n\r\n", "invalid HTTP status-code parsed"},
      {ok + "a : b\r\n\r\n", "invalid HTTP header parsed"},
      {ok + " a: b\r\n\r\n", "invalid HTTP header parsed"},
      {ok + ": b\r\n\r\n", "invalid HTTP header parsed"},
      {ok + "a: " + '\0' + "\r\n\r\n", "invalid HTTP header parsed"},
      {ok + "a: b\rc\r\n\r\n", "invalid HTTP header parsed"},
      {ok + "a: b\r\n c\r\n\r\n", "invalid HTTP header parsed"},
      {ok + "Content-Length: 1\r\nContent-Length: 2\r\n\r\n", "invalid content-length parsed"},
      {ok + "Content-Length: +1\r\n\r\n", "invalid content-length parsed"},
      {ok + "Content-Length:\r\n\r\n", "invalid content-length parsed"},
      {ok + "Content-Length: 18446744073709551616\r\n\r\n", "invalid content-length parsed"},
      {"HTTP/1.0 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n",
       "unexpected transfer-encoding parsed"},
      {ok + "half", "connection closed before message completed"},
      {ok + "Content-Length: 5\r\n\r\nhi",
       body_error + "end of file before message length reached"},
      {chunked + "1\r\na\r\n", body_error + "unexpected EOF during chunk size line"},
      {chunked + "0\r\n", body_error + "unexpected EOF during chunk size line"},
      {chunked + "2\r\na", body_error + "end of file before message length reached"},
      {chunked + "-1\r\n", body_error + "Invalid chunk size line: missing size digit"},
      {chunked + "0x1\r\n", body_error + "Invalid chunk size line: Invalid Size"},
      {chunked + "1\na", body_error + "Invalid chunk size line: Invalid Size"},
      {chunked + "1;a\nb", body_error + "invalid chunk extension contains newline"},
      {chunked + "0\r\nno colon\r\n\r\n", body_error + "invalid header name"},
      {chunked + "1 1\r\n", body_error + "Invalid chunk size linear white space"},
      {chunked + "1\r\nab", body_error + "Invalid chunk body CR"},
      {chunked + times(17, "F"), body_error + "invalid chunk size: overflow"},
      {chunked + times(999, "0"), body_error + "chunk size line over limit"},
      {chunked + "1" + times(999, " "), body_error + "chunk size line over limit"},
      {chunked + times(2, "1;" + times(8192, "x") + "\r\na\r\n"),
       body_error + "chunk extensions over limit"},
      {chunked + "0\r\n" + times(100, "a: b\r\n"), body_error + "chunk trailers count overflow"},
      {chunked + "0\r\n" + times(16384, "a"), body_error + "chunk trailers bytes over limit"},
  };
  for (const auto& [bytes, outcome] : cases) {
    for (std::size_t capacity : {19, 1 << 20}) {
      Wire wire({}, capacity);
      EXPECT_EQ(co_await wire.exchange({}, bytes, true), outcome) << bytes.substr(0, 99);
    }
  }
}

ASYNC_TEST(Connection, GivesUpOnAHeadWithoutEnd) {
  Wire wire;
  EXPECT_EQ(co_await wire.exchange({}, ok + "a: " + times(500'000, "x")),
            "message head is too large");
  Wire interim;
  EXPECT_EQ(co_await interim.exchange({}, times(20'000, "HTTP/1.1 102 -\r\na: b\r\n\r\n")),
            "message head is too large");
}

ASYNC_TEST(Connection, IsLenientWhenAsked) {
  Wire wire({.keep_header_case = true,
             .accept_spaces_after_header_name = true,
             .accept_obsolete_line_folding = true,
             .accept_extra_spaces_in_status_line = true,
             .skip_invalid_header_lines = true});
  auto [response, _] = co_await async::join(
      wire.client.send({}),
      wire.answer("HTTP/1.1  200  Fine\r\nbad\r\nAb : c \r\n\td\r\n\r\n", true));
  CO_ASSERT(response);
  EXPECT_EQ(response->reason, "Fine");
  EXPECT_EQ(response->headers.first("ab"), "c d");
  EXPECT_EQ(response->spellings, std::vector<std::string>{"Ab"});

  Wire old({.accept_http09_responses = true});
  EXPECT_EQ(co_await old.exchange({}, "<html>", true), "200 <html>");
}

ASYNC_TEST(Connection, WritesRequests) {
  Wire wire({.title_case_names = true});
  auto request = http::Request::create({}, "http://me:secret@host/a?b#fragment").value();
  std::ignore = request.headers.append("user-agent", "test");
  co_await wire.exchange(std::move(request), no_content);
  EXPECT_EQ(wire.request, "GET http://host/a?b HTTP/1.1\r\nUser-Agent: test\r\n\r\n");

  co_await wire.exchange(post({"0123456789", "x"}), no_content);
  EXPECT_EQ(wire.request,
            "POST /up HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n"
            "A\r\n0123456789\r\n1\r\nx\r\n0\r\n\r\n");

  co_await wire.exchange(post({"ab", "c"}, 3), "HTTP/1.0 204 -\r\nConnection: keep-alive\r\n\r\n");
  EXPECT_EQ(wire.request, "POST /up HTTP/1.1\r\nContent-Length: 3\r\n\r\nabc");

  co_await wire.exchange({}, no_content);
  EXPECT_EQ(wire.request, "GET / HTTP/1.0\r\nConnection: keep-alive\r\n\r\n");

  EXPECT_TRUE(co_await wire.client.shutdown());
  EXPECT_EQ(co_await wire.received(), "");
  EXPECT_TRUE(wire.client.is_closed());
}

ASYNC_TEST(Connection, FailsWithTheBodyOfTheRequest) {
  EXPECT_EQ(co_await Wire().exchange(post({"ab"}, 7), no_content),
            "user body write aborted: early end, expected 5 more bytes");
  EXPECT_EQ(co_await Wire().exchange(post({"ab"}, 1), no_content),
            "user body write aborted: body is longer than announced");
  EXPECT_EQ(co_await Wire().exchange(post({"ab", "fail"}), no_content),
            "error from user's Body stream: connection error: disk gone");
}

ASYNC_TEST(Connection, TakesAnAnswerThatComesBeforeTheEndOfTheUpload) {
  Wire wire({}, 100);
  EXPECT_EQ(co_await wire.exchange(post({times(9999, "x")}),
                                   "HTTP/1.1 413 -\r\nContent-Length: 2\r\n\r\nno"),
            "413 no");
  EXPECT_TRUE(wire.client.is_closed());
}

ASYNC_TEST(Connection, IsNotUsedAgainUnlessItIsClean) {
  const std::string canceled = "operation was canceled: ";
  const std::tuple<std::string, bool, std::string> cases[] = {
      {no_content, false, "204 "},
      {no_content, true, canceled + "connection closed"},
      {no_content + ok, false, canceled + "received unexpected message from connection"},
      {"HTTP/1.1 204 -\r\nConnection: x, Close\r\n\r\n", false,
       canceled + "connection was not ready"},
      {ok + "\r\n", true, canceled + "connection was not ready"},
  };
  for (const auto& [first, then_end, second] : cases) {
    Wire wire;
    co_await wire.exchange({}, first, then_end);
    EXPECT_EQ(co_await wire.exchange({}, no_content), second);
  }
}

ASYNC_TEST(Connection, ClosesWhenABodyIsDropped) {
  Wire wire;
  auto [response, _] = co_await async::join(wire.client.send({}), wire.answer(chunked, false));
  CO_ASSERT(response);
  EXPECT_FALSE(co_await async::timeout(5s, response->body.next()));
  EXPECT_FALSE(wire.client.is_idle() || wire.client.is_closed());
  response->body = {};
  EXPECT_TRUE(wire.client.is_closed());
  EXPECT_EQ(co_await wire.received(), "");
}

ASYNC_TEST(Connection, HandsOverTheStreamAfterAnUpgrade) {
  Wire wire;
  auto [response, _] = co_await async::join(
      wire.client.send({}), wire.answer("HTTP/1.1 101 Switching Protocols\r\n\r\nearly", true));
  CO_ASSERT(response && response->upgraded);
  EXPECT_EQ(co_await response->upgraded->read_to_end(99), "early");
  EXPECT_TRUE(co_await response->upgraded->write_all("hello"));
  EXPECT_EQ(co_await wire.received(), "hello");
  EXPECT_TRUE(wire.client.is_closed());
}

}  // namespace
