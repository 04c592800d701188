// The replacements that this system has for a Mac's tools, for reports that people read.
//
//   auto source = mac_tools::source_of("/sbin/ifconfig", {"-vv"});   // the program `ip`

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

// Tools that the table does not know are expected at their place below the root. `scutil` without
// arguments, which is interactive on a Mac, stands for all keys of the store with their values.
Source source_of(const std::string& tool, const Arguments& arguments);

}  // namespace mac_tools
