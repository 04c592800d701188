#include "platform/user_activity.h"

#include <fstream>
#include <string>

#include "platform/paths.h"

namespace platform {

namespace {

template <class T>
std::optional<T> read(const std::string& name) {
  std::ifstream file(resolve("/var/db/platform/user_activity/" + name));
  T value = {};
  if (!(file >> value)) return std::nullopt;
  return value;
}

}  // namespace

std::optional<bool> is_screen_locked() { return read<bool>("screen_locked"); }

std::optional<std::chrono::seconds> idle_time() {
  return read<std::uint32_t>("idle_seconds").transform([](auto count) {
    return std::chrono::seconds(count);
  });
}

}  // namespace platform
