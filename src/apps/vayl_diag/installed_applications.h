#pragma once

#include <string>
#include <vector>

#include "async/task.h"

namespace vayl_diag {

// "installed_applications.txt": the system's own applications, those of the package managers, and
// all others.
async::Task<std::string> installed_applications();

// Applications by who has them from where, as the system's inventory tells it.
struct Inventory {
  std::vector<std::string> user;  // names with versions, sorted
  std::vector<std::string> system;

  static Inventory read(std::string_view json);  // empty if it has another form
};

}  // namespace vayl_diag
