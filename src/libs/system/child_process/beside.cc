#include "child_process/beside.h"

#include <unistd.h>

#include "error/try.h"
#include "fs/path.h"
#include "platform/processes.h"

namespace child_process {

error::Result<std::string> program_beside(const std::string& name) {
  auto self = TRY(platform::executable_path(::getpid()));
  if (!self) return std::unexpected("Unable to determine the current executable");
  auto directory = fs::parent_directory(*self);
  if (!directory) {
    return std::unexpected("Invalid parent path for vayl-svc executable: " + *self);
  }
  return *directory + '/' + name;
}

}  // namespace child_process
