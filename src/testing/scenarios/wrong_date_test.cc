// A Mac whose battery was empty for weeks begins in 1970. Its system sets the clock by a time
// server.

#include "scenarios/protected.h"

namespace scenarios {
namespace {

class WrongDate : public Protected {
 protected:
  // As the system's time service does, whose account is _timed, or as a program of somebody else.
  bool gets_time(const std::string& user) {
    return mac.run({"setpriv", "--reuid=" + user, "--clear-groups", "perl", "-MIO::Socket::INET",
                    "-e", R"(
        my $socket = IO::Socket::INET->new(PeerAddr => "192.0.2.123:123", Proto => "udp") or die;
        $socket->send("\x23" . "\0" x 47) or die;
        alarm 3; $socket->recv(my $reply, 48); exit(length($reply) != 48))"})
               .status == 0;
  }

  void restart_in_1970() {
    mac.stop_daemon();
    using std::chrono::system_clock;
    mac.set_clock(-floor<std::chrono::seconds>(system_clock::now().time_since_epoch()));
    start();
  }
};
// The extension has a process of its own, whose date would be right here.
TELL_WITH(WrongDate, std::vector{any_protocol().front()});

TEST_P(WrongDate, IsToldAndCanBeSetBehindTheFirewall) {
  enrol_for_carrier();
  connect();
  restart_in_1970();
  wait_for_status("Wrong Date on this Mac");
  bed::wait_until("the time", [&] { return gets_time("266"); });
  EXPECT_FALSE(gets_time("65534"));

  mac.set_clock({});
  wait_for_protection();
  EXPECT_FALSE(can_bypass());
}

TEST_P(WrongDate, IsToldWithoutATunnelToo) {
  bed.set_policy(R"({"operation_mode": "DnsOverHttps"})");
  enrol_for_carrier();
  switch_on();
  restart_in_1970();
  wait_for_status("Wrong Date on this Mac");

  mac.set_clock({});
  wait_for_status("Connected");
}

}  // namespace
}  // namespace scenarios
