/*
 * Checks system values against files in a temporary root, which stand for the system's own: one
 * good, one not UTF-8 and one absent. The exact log lines show that each failure is reported once
 * with its own reason.
 */
#include "device_info/device_info.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "events/capture.h"
#include "platform/paths.h"
#include "platform/temporary_root.h"

namespace device_info {
namespace {

TEST(DeviceInfo, SystemValuesAreTexts) {
  platform::TemporaryRoot root;
  std::filesystem::path values = platform::resolve("/var/db/platform/system_control");
  std::filesystem::create_directories(values);
  // The line end in the file is not part of the expected value.
  std::ofstream(values / "hw.model") << "Mac14,2\n";
  // The byte 0xff occurs in no UTF-8 text.
  std::ofstream(values / "broken") << "\xff";
  // Capturing starts before the calls, so that it sees both errors.
  events::Capture log;
  EXPECT_EQ(sysctl_by_name("hw.model"), "Mac14,2");
  EXPECT_EQ(sysctl_by_name("broken"), std::nullopt);
  EXPECT_EQ(sysctl_by_name("no.such"), std::nullopt);
  EXPECT_THAT(log.lines(),
              testing::ElementsAre("ERROR utilities::device_info::macos: Failed to get value of "
                                   "sysctl property. property=broken error=invalid data",
                                   "ERROR utilities::device_info::macos: Failed to get value of "
                                   "sysctl property. property=no.such error=No such file or "
                                   "directory (os error 2)"));
}

}  // namespace
}  // namespace device_info
