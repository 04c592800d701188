/*
 * Trims the log directory until one more trace of the largest size fits; a failed trim does not
 * stop the caller.
 */
#include "qlog_sink/directory.h"

#include "error/try.h"
#include "fs/limit.h"
#include "paths/paths.h"
#include "qlog/writer.h"

namespace qlog_sink {

error::IoResult<std::string> directory_with_room() {
  std::string directory = TRY(paths::create_qlog_dir());
  std::ignore = fs::enforce_dir_policy(directory, largest_directory - qlog::largest_trace);
  return directory;
}

}  // namespace qlog_sink
