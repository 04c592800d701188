// The fixture of stories that are told with vayl-cli and the Mac's tools alone. Without the IPC
// client they compile in a fraction of the time.

#pragma once

#include <gmock/gmock.h>

#include <set>

#include "bed/scenario.h"

namespace scenarios {

class CommandLine : public bed::Scenario {
 protected:
  void start_and_enrol() {
    mac.start_daemon();
    mac.cli({"registration", "token", bed.sign_in_url()});
  }
  void connect() {
    mac.cli({"connect"});
    wait_until_connected();
  }
  void wait_until_connected() { mac.wait_for_status("Status update: Connected"); }
  void disconnect() {
    mac.cli({"disconnect"});
    mac.wait_for_status("Manual Disconnection");
  }

  // How a host, given by name or address, is reached: "tunnel" or "direct". Empty when it is not.
  std::string way_to(const std::string& host, const bed::Words& options = {}) {
    const std::string page = mac.fetch("http://" + host, options).value_or("");
    return page.contains("here: tunnel") ? "tunnel" : page.contains("here: direct") ? "direct" : "";
  }
  // Whether a program that insists on the uplink gets there.
  bool can_bypass_to(const std::string& address) {
    return way_to(address, {"--interface", "en0", "--max-time", "2"}) == "direct";
  }

  // Returns when the careless program is known to run: until then its silence would prove nothing.
  bed::Process start_chatter() {
    auto asked = [&] {
      return std::ranges::count(bed.queries(), "chatter.example.", &bed::Query::name);
    };
    const auto before = asked();
    bed::Process chatter = bed.chatter();
    bed::wait_until("the careless program", [&] { return asked() > before; });
    return chatter;
  }

  // A line for each kind. Left out is what may pass while there is no tunnel: all of ICMPv6, DNS
  // for the search for a portal, and the error with which the Mac meets an answer to that DNS.
  static std::set<std::string> leaks_of_an_outage(bed::Capture& router) {
    std::set<std::string> lines;
    for (const bed::Flow& flow : router.leaks()) {
      if (flow.destination_port == 53 || flow.protocol == "port-unreachable") continue;
      if (flow.protocol == "icmp" && flow.destination.is_v6()) continue;
      lines.insert(flow.protocol + " " + flow.destination.to_text() + " " +
                   std::to_string(flow.destination_port));
    }
    return lines;
  }
};

}  // namespace scenarios
