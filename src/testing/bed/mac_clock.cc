#include "bed/mac_clock.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstdint>
#include <system_error>
#include <utility>

#include "platform/descriptor.h"
#include "platform/paths.h"

namespace bed {

// In place, since the daemon has the file in its memory.
void write_clock(ClockNumber number, std::chrono::seconds value) {
  const std::int64_t seconds = value.count();
  const off_t place = std::to_underlying(number) * sizeof seconds;
  platform::Descriptor file(
      open(platform::resolve(clock_file).c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0644));
  if (pwrite(file.get(), &seconds, sizeof seconds, place) != sizeof seconds)
    throw std::system_error(errno, std::generic_category(), clock_file);
}

}  // namespace bed
