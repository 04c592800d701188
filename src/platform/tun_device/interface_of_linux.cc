/*
 * Finds a tunnel's interface name by asking the descriptor itself.
 */
#include "tun_device/interface_of.h"

#include <sys/stat.h>
#include <sys/sysmacros.h>

#include "tun_device/device.h"

namespace tun_device {

std::optional<std::string> interface_of(int descriptor) {
  const dev_t tun_driver = makedev(10, 200);
  struct stat file = {};
  // The device number is compared first, so that no other file gets Device's ioctl.
  if (::fstat(descriptor, &file) != 0 || !S_ISCHR(file.st_mode) || file.st_rdev != tun_driver)
    return std::nullopt;
  auto name = Device(descriptor).name();
  return name ? std::optional(*name) : std::nullopt;
}

}  // namespace tun_device
