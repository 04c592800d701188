/*
 * Tests the datagram socket over in-memory streams, and the parser of the proxy status on header
 * values. The socket tests cover both directions: which datagrams come out of given bytes, and how
 * sending behaves when the peer does not read or is gone.
 */
#include "async/memory_stream.h"
#include "async/testing.h"
#include "async/time.h"
#include "capsule/datagram_socket.h"
#include "capsule/proxy_status.h"
#include "text/bytes.h"

namespace capsule {
namespace {

using namespace std::chrono_literals;
using namespace std::string_literals;

// Owns the stream, so the end of this task closes it and the receiver sees the end after the last
// byte.
async::Task<> write_and_close(std::unique_ptr<async::ByteStream> stream, std::string bytes) {
  EXPECT_TRUE(co_await stream->write_all(bytes));
}

ASYNC_TEST(DatagramCapsuleSocket, ReceivesDatagramsAndPassesOverTheRest) {
  const std::string one = "\0\3one"s;
  // Numbers may be longer than needed: "\x40\3" is 3 in two bytes. Nine bytes do not fit the
  // test's buffer of eight, and 0x30000 bytes exceed what the reader keeps. Eight bytes of 0xff
  // are the largest length, 2^62 - 1, which swallows the datagram behind it.
  const std::pair<std::string, std::string> cases[] = {
      {one + "\0\0"s + "\x40\0\x40\3two"s, "one,,two,eof"},
      {"\2\1x"s + one, "one,eof"},
      {"\0\x09too large"s + one, "one,eof"},
      {"\0\x80\x03\0\0"s + std::string(0x30000, '\0') + one, "one,eof"},
      {one + "\0\x44"s, "one,incomplete capsule header"},
      {one + "\0\3on"s, "one,incomplete capsule payload"},
      {"\0"s + std::string(8, '\xff') + one, "incomplete capsule payload"},
  };
  for (const auto& [bytes, expected] : cases) {
    // The result must not depend on how the bytes are split up on their way.
    for (std::size_t step : {1, 1 << 20}) {
      auto [near, far] = async::memory_streams(bytes.size() > 99 ? step + 999 : step);
      DatagramCapsuleSocket socket(std::move(near));
      auto peer = async::spawn("peer", write_and_close(std::move(far), bytes));
      std::string seen;
      std::array<char, 8> buffer;
      error::IoResult<std::size_t> size;
      // Each datagram adds a comma, so an empty one shows as two in a row. The failure that ends
      // the loop supplies the last word.
      while ((size = co_await socket.recv(text::writable_bytes_of(buffer))))
        seen.append(buffer.data(), *size).append(",");
      EXPECT_EQ(seen + size.error().to_text(), expected);
    }
  }
}

ASYNC_TEST(DatagramCapsuleSocket, HoldsSendersBackAndTellsThemOfAFailure) {
  auto [near, far] = async::memory_streams(1);
  DatagramCapsuleSocket socket(std::move(near));
  std::string expected;
  char count = 0;
  for (;; ++count) {
    // Each datagram is filled with its own number, so the comparison below also proves their
    // order.
    const std::string datagram(1200, count);
    if (!co_await async::timeout(1s, socket.send(text::bytes_of(datagram)))) break;
    // 1,200 is 0x4b0; as a two-byte varint, marked by 0x40 in the first byte, it becomes 44 b0.
    expected += "\x00\x44\xb0"s + datagram;
  }
  // The queue holds 16 datagrams, and the writer has taken a batch of 1 to 16 before it got stuck,
  // which makes 17 to 32.
  EXPECT_GT(count, 16);
  EXPECT_LE(count, 32);
  std::string written(expected.size(), '\0');
  EXPECT_TRUE(co_await far->read_exact(text::writable_bytes_of(written)));
  EXPECT_EQ(written, expected);

  far.reset();
  // This one is only queued, which succeeds. Writing it fails during the sleep, and the next send
  // reports that.
  EXPECT_TRUE(co_await socket.send({}));
  co_await async::sleep(1s);
  EXPECT_FALSE(co_await socket.send({}));
}

TEST(ProxyStatus, FindsTheEdgesMember) {
  const std::string edge = "Quorvane-Proxy";
  // A quoted name is a string and not the token that is looked for. An rcode is dropped unless the
  // error is dns_error. A parameter without a value is a boolean, hence the invalid type of
  // `details`.
  const std::pair<std::string, std::string> cases[] = {
      {edge + R"(; error=http_request_denied; details="a \"b\"")",
       R"(http_request_denied - a "b")"},
      {edge + R"(;error=dns_error;rcode="SERVFAIL")", "dns_error SERVFAIL -"},
      {edge + R"(;error=connection_refused;rcode="SERVFAIL")", "connection_refused - -"},
      {" a;error=dns_timeout, (1.5 ?0;x :YQ==:);y=-3 ,\t" + edge + ";error=rate_limited",
       "rate_limited - -"},
      {'"' + edge + "\";error=rate_limited",
       edge + " proxy status not found in proxy status header"},
      {edge, "error parameter not found"},
      {edge + ";error=\"dns_error\"", "invalid item type"},
      {edge + ";error=dns_error;details", "invalid item type"},
      {edge + ";error=teapot", "invalid proxy status error: teapot"},
      {edge + ";error=dns_error,", "invalid item"},
      {edge + ";details=\"open\\", "invalid string"},
      {edge + ";Error=x", "invalid parameter key"},
      {"(a", "unterminated inner list"},
      {edge + " x", "trailing characters after list member"},
  };
  for (const auto& [value, expected] : cases) {
    auto status = parse_proxy_status_header(value);
    EXPECT_EQ(status ? std::string(to_text(status->kind)) + " " + status->rcode.value_or("-") +
                           " " + status->details.value_or("-")
                     : status.error().to_text(),
              expected);
  }
}

}  // namespace
}  // namespace capsule
