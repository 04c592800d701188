/*
 * Runs NtpClock against a time server on a loopback UDP socket that can be told to misbehave. The
 * server's task answers each request from the test's current `offset` and the fault whose turn it
 * is, and the tests read the outcome as the distance between the clock and the system's time.
 * Tests change the server's fields while it runs, so a sleep must follow each change before a
 * regular measurement can show it.
 */
#include "qz_ntp_client/clock.h"

#include <gmock/gmock.h>

#include <array>
#include <deque>

#include "async/testing.h"
#include "async/udp.h"
#include "events/capture.h"
#include "stats/recording.h"

namespace qz_ntp_client {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::IsEmpty;

enum class Fault : std::uint8_t {
  none,
  silence,
  cut_short,
  echo,            // the request itself comes back
  other_request,   // the reply was not meant for this request
  kiss_of_death,   // "go away"
  unsynchronized,  // the server has no time itself
  late,            // the reply comes after 600 ms
};

// A time server whose clock is ahead by `offset`. Each request meets the next fault, if there is
// one, else `usual`.
class TimeServer {
 public:
  TimeServer() {
    constexpr ip::SocketAddress any_port{ip::Address(127, 0, 0, 1)};
    EXPECT_TRUE(socket_.bind(any_port));
    // Known only after binding, since the port is left to the system. The tests hand this text to
    // NtpClock.
    address = async::local_address(socket_.descriptor())->to_text();
    serving_ = async::spawn("time server", serve());
  }

  std::string address;
  // Read when a reply is written, so a change counts from the next reply on.
  std::chrono::nanoseconds offset{};
  std::deque<Fault> faults;
  Fault usual = Fault::none;
  // Counts on arrival, so requests that get no answer are in it too.
  int requests = 0;

 private:
  using Packet = std::array<std::uint8_t, 48>;

  // Handles one request at a time: while a late reply sleeps, later requests wait in the socket
  // and are answered later still.
  async::Task<> serve() {
    for (;;) {
      Packet request;
      auto received = co_await socket_.receive_from(request);
      ++requests;
      Fault fault = usual;
      if (!faults.empty()) {
        fault = faults.front();
        faults.pop_front();
      }
      if (fault == Fault::silence) continue;
      if (fault == Fault::late) co_await async::sleep(600ms);
      auto reply = make_reply(request, fault);
      // One byte short of the 48 that a reply must have.
      std::ignore = co_await socket_.send_to(
          std::span(reply).first(fault == Fault::cut_short ? 47 : 48), received->sender);
    }
  }

  Packet make_reply(const Packet& request, Fault fault) const {
    if (fault == Fault::echo) return request;
    Packet reply{};
    // Two bits of leap indicator, three of version, three of mode. A good reply has 4 << 3 | 4 =
    // 36; an unsynchronized server adds 3 << 6 = 192, which makes 228.
    reply[0] = (fault == Fault::unsynchronized ? 3 << 6 : 0) | 4 << 3 | 4;
    // Stratum 0 marks a refusal, and 2 is an ordinary server.
    reply[1] = fault == Fault::kiss_of_death ? 0 : 2;
    // The request's transmit timestamp comes back as the originate timestamp, by which the client
    // knows its own request. Changing one byte of it below is enough to make the reply a
    // stranger's.
    std::copy(request.begin() + 40, request.end(), reply.begin() + 24);
    if (fault == Fault::other_request) ++reply[24];
    // The receive and the transmit time are both taken here, after any delay for `late`, so such a
    // delay looks like a slow way to the server.
    write_time(reply, 32);
    write_time(reply, 40);
    return reply;
  }

  // Writes eight bytes from `at`, high byte first: four of seconds since 1900, four of binary
  // fraction. Rounding down to whole seconds keeps the fraction from being negative; half a second
  // becomes 0x80000000.
  void write_time(Packet& packet, std::size_t at) const {
    auto time = (async::wall_now() + offset).time_since_epoch();
    auto seconds = std::chrono::floor<std::chrono::seconds>(time);
    auto since_1900 = static_cast<std::uint32_t>(seconds.count() + 2'208'988'800);
    auto fraction =
        static_cast<std::uint32_t>(std::chrono::duration<double>(time - seconds).count() * 0x1p32);
    for (int i = 0; i < 4; ++i) {
      packet[at + i] = static_cast<std::uint8_t>(since_1900 >> (24 - 8 * i));
      packet[at + 4 + i] = static_cast<std::uint8_t>(fraction >> (24 - 8 * i));
    }
  }

  async::UdpSocket socket_ = *async::UdpSocket::open(ip::Address(127, 0, 0, 1));
  // Declared after the socket that its task uses, and therefore destroyed before it.
  async::TaskHandle<> serving_;
};

// How far a clock is from the system's, in seconds.
double correction(const NtpClock& clock) {
  // The two clocks are read one after the other, so even equal clocks differ slightly; `tolerance`
  // allows 10 ms.
  return std::chrono::duration<double>(clock.utc_now() - async::wall_now()).count();
}
constexpr double tolerance = 0.01;

ASYNC_TEST(NtpClock, FollowsTheServer) {
  stats::Recording recording;
  events::Capture log("qz_ntp_client");
  TimeServer server;
  server.offset = 2500ms;
  NtpClock clock(server.address, {});
  // Nothing has been awaited yet, so no reply can have come and the clock must still show the
  // system's time.
  EXPECT_NEAR(correction(clock), 0, tolerance);

  co_await async::sleep(1s);
  EXPECT_NEAR(correction(clock), 2.5, tolerance);
  server.offset = -1250ms;
  co_await async::sleep(60s);
  EXPECT_NEAR(correction(clock), -1.25, tolerance);
  EXPECT_EQ(recording.text(), "ntp-clock:\n\tmin_since_ntp_sync (value = 60.0000)\n");

  server.usual = Fault::silence;
  co_await async::sleep(120s);
  EXPECT_NEAR(correction(clock), -1.25, tolerance) << "the last offset counts until the next";
  EXPECT_THAT(log.lines(),
              testing::Contains("WARN qz_ntp_client::clock: Failed to synchronize time with NTP "
                                "server err=Synchronization(no reply came)"));
}

ASYNC_TEST(NtpClock, TriesSixTimesAMinute) {
  TimeServer server;
  server.offset = 1h;
  server.usual = Fault::silence;
  NtpClock clock(server.address, {});
  co_await async::sleep(59s);
  EXPECT_EQ(server.requests, 6);

  // Only the sixth reply is usable. The queue runs empty within 15 s only if each faulty reply is
  // followed by another attempt.
  server.faults = {Fault::cut_short,     Fault::echo,           Fault::other_request,
                   Fault::kiss_of_death, Fault::unsynchronized, Fault::none};
  co_await async::sleep(15s);
  EXPECT_THAT(server.faults, IsEmpty());
  EXPECT_NEAR(correction(clock), 3600, tolerance);
}

// Each attempt looks up the server's name, which would keep a silent resolver busy.
ASYNC_TEST(NtpClock, AsksLessOftenWhileNobodyAnswers) {
  TimeServer server;
  server.usual = Fault::silence;
  NtpClock clock(server.address, {});
  co_await async::sleep(1h);
  // Seven rounds of six attempts at most. At the full rate of six a minute it would be 360
  // requests.
  EXPECT_LE(server.requests, 6 * 7);
  server.usual = Fault::none;
  server.offset = 1h;
  // Long enough for the next attempt even at the slowed pace.
  co_await async::sleep(16min);
  EXPECT_NEAR(correction(clock), 3600, tolerance);
  const int before = server.requests;
  co_await async::sleep(1h);
  // After a success the pace is one request a minute again; one more or less depends on where the
  // hour begins.
  EXPECT_NEAR(server.requests - before, 60, 1);
}

ASYNC_TEST(NtpClock, TellsWhyItFailed) {
  TimeServer server;
  server.usual = Fault::silence;
  // With no retries and ten hours between measurements, the requests after the first come from
  // force_sync alone, so each meets the fault set for it.
  NtpClock clock(server.address, {.max_retries = 0, .sync_interval = 10h});
  // Lets the first, unanswered measurement run out before the faults change.
  co_await async::sleep(10s);
  for (auto [fault, reason] : {std::pair(Fault::cut_short, "the reply is too short"),
                               {Fault::echo, "the reply is not that of a server"},
                               {Fault::other_request, "the reply answers another request"},
                               {Fault::kiss_of_death, "the server refuses to serve"},
                               {Fault::unsynchronized, "the server does not know the time"}}) {
    server.usual = fault;
    auto synced = co_await clock.force_sync();
    CO_ASSERT(!synced);
    EXPECT_EQ(synced.error().to_text(), "Synchronization(" + std::string(reason) + ")");
  }
  EXPECT_NEAR(correction(clock), 0, tolerance);

  // Fails while the address is parsed, before anything is looked up or sent.
  NtpClock nowhere("127.0.0.1:port", {.max_retries = 0});
  EXPECT_THAT((co_await nowhere.force_sync()).error().to_text(), HasSubstr("no port number"));
}

ASYNC_TEST(NtpClock, DoesNotWaitForSlowServersAtStart) {
  TimeServer server;
  server.offset = 3s;
  server.usual = Fault::late;
  NtpClock clock(server.address, {});
  auto synced = co_await clock.try_force_sync();
  CO_ASSERT(!synced);
  EXPECT_EQ(synced.error().to_text(), "Timeout");
  co_await async::sleep(2s);
  // The reply is stamped 600 ms late, so the way there seems to take 3.6 s and the way back 3 s,
  // which gives about 3.3 s. Hence a lower bound and not a value near 3.
  EXPECT_GT(correction(clock), 2) << "the regular measurement went on";
}

ASYNC_TEST(NtpClock, ReportsLargeOffsetsOnceAnHour) {
  events::Capture log("qz_ntp_client");
  TimeServer server;
  NtpClock clock(server.address, {.sync_interval = 10min});
  server.offset = 4900ms;
  co_await async::sleep(1s);
  EXPECT_THAT(log.lines(), IsEmpty());

  server.offset = -7250ms;
  // Measurements come about every ten minutes. The first to see the new offset logs it, and the
  // others within these 59 minutes must stay quiet.
  co_await async::sleep(59min);
  // The offset is logged without its sign; the direction is in `ntp_server_is_ahead`.
  EXPECT_THAT(log.lines(), testing::ElementsAre(HasSubstr(
                               "ERROR qz_ntp_client::clock: System clock differs significantly "
                               "from NTP time ntp_server=" +
                               server.address + " offset_seconds=7.2")));
  EXPECT_THAT(log.lines().back(), HasSubstr("ntp_server_is_ahead=false"));
  // Now more than an hour has passed since the first report, so one more is due, though two more
  // measurements were made.
  co_await async::sleep(20min);
  EXPECT_EQ(log.lines().size(), 2);
}

}  // namespace
}  // namespace qz_ntp_client
