// Programs that answer in the place of the Mac's, for the commands that the product gives them.
// What they tell is kept below /var/db/platform:
//
//   volumes                        a line for each: mount point, name, and "Yes" or "No" for
//                                  FileVault, with tabs between them. Without it "/" is the only
//                                  one, and not encrypted.
//   application_firewall/enabled   exists while that firewall is on

#pragma once

#include <span>
#include <string>
#include <vector>

namespace system_tools {

using Arguments = std::vector<std::string>;

struct Tool {
  const char* path;                        // on the Mac
  int (*run)(const Arguments& arguments);  // gives the exit code
};

std::span<const Tool> all_tools();

}  // namespace system_tools
