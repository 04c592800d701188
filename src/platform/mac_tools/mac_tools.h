// The replacements that this system has for a Mac's tools, for reports that people read.
//
//   auto source = mac_tools::source_of("/sbin/ifconfig", {"-vv"});   // the program `ip`
//
// Most calls are command lines of a Mac. Some only stand for what a report wants to show, and a Mac
// would answer them with a usage text or with something else:
//
//   ipconfig getpacket   the lease files of all interfaces, in /var/db/dhcpclient/leases
//   scutil               all keys of the configuration store with their values
//   scutil --nc list     the VPN configurations, and the system's preferences of network extensions
//
// On a Mac, `profiles show` prints the managed policy with its credentials when root runs it.
// Whoever puts its output into a report redacts it first (managed_policy/redaction.h).

#pragma once

#include <string>
#include <variant>
#include <vector>

namespace mac_tools {

using Arguments = std::vector<std::string>;

// A program that tells the same, perhaps in other words.
struct Program {
  std::string path;
  Arguments arguments;
};

// Something that this process can look up itself.
struct Lookup {
  std::string name;       // "the configuration store"
  std::string (*read)();  // blocks; what fails is told in the text
};

// Says why nothing on this system tells the same.
struct NoEquivalent {
  std::string reason;  // one sentence
};

using Source = std::variant<Program, Lookup, NoEquivalent>;

// Tools that the table does not know are expected at their place below the root.
Source source_of(const std::string& tool, const Arguments& arguments);

}  // namespace mac_tools
