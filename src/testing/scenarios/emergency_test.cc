// An organisation orders its devices off the tunnel.

#include <chrono>
#include <filesystem>
#include <fstream>
#include <iostream>

#include "paths/paths.h"
#include "scenarios/administrator.h"
#include "scenarios/protected.h"
#include "settings/global_configuration.h"

namespace scenarios {
namespace {

using namespace std::chrono_literals;
using namespace testing;

// Orders can come by three ways: through the administrator, through the organisation's server and
// through a local file. Each order has an all-clear by the same way.
class Emergency : public Protected {
 protected:
  static constexpr const char* ordered = "Admin directed disconnect";

  const Administrator administrator{bed};

  void order_by_server(bool disconnect) const {
    bed({"signal", disconnect ? "disconnect" : "normal"});
  }
  static void order_by_file(bool disconnect) {
    const std::string file = paths::emergency_disconnect_file_path();
    if (disconnect) {
      std::ofstream(file) << R"({"emergency_disconnect": true})";
    } else {
      // The all-clear is the absence of the file, not a file that says false.
      std::filesystem::remove(file);
    }
  }
  void enrol_and_connect() {
    // The policy has to allow the local file as a source and to carry the keys for the
    // organisation's server, or only the administrator's orders would count.
    enrol_for_carrier("<key>local_emergency_signal_enabled</key><true/>" +
                      bed({"signal", "policy"}));
    connect();
    bed.wait_for_request("notifications");
  }
};
TELL_WITH(Emergency, any_protocol());

TEST_P(Emergency, StopsTheTunnelWhoeverOrdersIt) {
  enrol_and_connect();
  const std::pair<const char*, std::function<void(bool)>> sources[] = {
      {"the service", [&](bool disconnect) { administrator.declare_emergency(disconnect); }},
      {"the organisation's server", [&](bool disconnect) { order_by_server(disconnect); }},
      {"the file", order_by_file},
  };
  // Each source gives its all-clear before the next one orders. Otherwise the next wait for the
  // status would be met by the order before it, and a source without effect would pass.
  for (const auto& [name, order] : sources) {
    SCOPED_TRACE(name);
    order(true);
    wait_for_status(ordered);
    EXPECT_EQ(way(), "direct");
    EXPECT_NE(mac.run_cli({"connect"}).status, 0);
    order(false);
    // Nobody connects here: the protection has to come back by the all-clear alone.
    wait_for_protection();
  }
}

TEST_P(Emergency, StopsTheTunnelAtOnce) {
  enrol_and_connect();
  // A packet every 10 ms keeps the count moving, so that the moment it stops is known closely.
  auto traffic = mac.start({"ping", "-q", "-i", "0.01", "203.0.113.10"});
  auto packets = [&] {
    const auto open = bed.tunnels();
    return open.empty() ? 0 : open.back().from_device;
  };
  const auto before = packets();
  // Shows that the ping really goes through the tunnel. Without it a count that never moved would
  // look like a tunnel stopped at once.
  bed::wait_until("traffic", [&] { return packets() > before + 10; });

  // A tunnel that has gone counts as a change too: its last packet came between two looks.
  auto seen = packets();
  // Taken before the order is sent, so the result includes the time of its delivery.
  const auto ordered_at = std::chrono::steady_clock::now();
  administrator.push_emergency(true);
  auto last_packet = ordered_at;
  // Each change of the count moves the end of the loop to three seconds from then. With changes
  // seen 0.2 s and 0.4 s after the order, the loop ends at about 3.4 s and the result is 400 ms.
  while (std::chrono::steady_clock::now() < last_packet + 3s) {
    const auto count = packets();
    if (count != seen) last_packet = std::chrono::steady_clock::now();
    seen = count;
  }
  const auto taken =
      std::chrono::duration_cast<std::chrono::milliseconds>(last_packet - ordered_at);
  std::cout << "from the order to the last packet in the tunnel, at most: " << taken.count()
            << " ms\n";
  EXPECT_LT(taken, 10s);  // under a second, unless the machine is overloaded
}

TEST_P(Emergency, OutlivesTheDaemonButForTheAdministratorsCode) {
  enrol_and_connect();
  const std::string code = bed({"override-code", bed.devices().at(0).id});
  administrator.declare_emergency(true);
  wait_for_status(ordered);
  // The block stands from before the kill until after the checks, so the restarted daemon has to
  // show the order while these addresses cannot be reached.
  for (const char* address : {"192.0.2.21", "2001:db8:21::1"}) bed({"block", address});
  kill_and_start();
  wait_for_status(ordered);
  EXPECT_EQ(way(), "direct");
  bed({"unblock"});

  EXPECT_EQ(mac.run_cli_as_nobody({"override", "unlock", code}).status, 0);
  // The emergency is still declared at this point, so it is the code that lets the tunnel come
  // back.
  ask(request::SetAlwaysOn{true});
  wait_for_protection();

  administrator.declare_emergency(false);
  // The tunnel is up already by the code. Without this wait the last check would pass before the
  // all-clear has arrived.
  bed::wait_until("the all-clear", [] {
    const auto settings = ask(request::GetAppSettings{});
    return !settings->emergency_disconnect->disconnect;
  });
  wait_for_protection();
}

class EmergencyServer : public Product {};

TEST_F(EmergencyServer, IsToldNothingUnlessItIsTheRightOne) {
  std::string keys = bed({"signal", "policy"});
  const std::string name = "fingerprint</key><string>";
  // A reference into the text, so the assignment below changes the first digit of the fingerprint
  // in place. A 0 becomes 1 and all else becomes 0, which makes it differ in every case and keeps
  // its length.
  char& digit = keys[keys.find(name) + name.size()];
  digit = digit == '0' ? '1' : '0';
  bed({"signal", "disconnect"});
  enrol_unattended(keys);
  mac.wait_for_log("FingerprintMismatched");
  // Looked at only after the mismatch is in the log. Earlier, an empty list could mean that the
  // daemon had not tried yet.
  EXPECT_THAT(bed.requests("emergency_signal"), IsEmpty());
}

}  // namespace
}  // namespace scenarios
