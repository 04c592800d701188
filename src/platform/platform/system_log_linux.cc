/*
 * Formats a message as one line of UTC time, process id, level and origin, and appends it to a
 * file below the root, opened anew for each message.
 */
#include <fcntl.h>
#include <fmt/chrono.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>

#include "platform/descriptor.h"
#include "platform/paths.h"
#include "platform/system_log.h"

namespace platform {

void SystemLog::write(Level level, std::string_view message) const {
  // In the order of Level, whose number is the index.
  constexpr std::string_view levels[] = {"Debug", "Info", "Notice", "Error", "Fault"};
  std::string line = fmt::format("{:%FT%TZ} {} {} [{}:{}] {}", fmt::gmtime(std::time(nullptr)),
                                 ::getpid(), levels[int(level)], subsystem, category, message);
  std::ranges::replace(line, '\n', ' ');
  line += '\n';

  std::error_code ignored;
  std::filesystem::create_directories(resolve("/var/log"), ignored);
  Descriptor file(::open(resolve("/var/log/system.log").c_str(),
                         O_WRONLY | O_APPEND | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0644));
  // A single write with O_APPEND, so that lines of several processes do not overwrite one another.
  if (file) std::ignore = ::write(file.get(), line.data(), line.size());
}

}  // namespace platform
