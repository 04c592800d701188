/*
 * Runs the identity functions against files below a temporary root, which stands in for the
 * system's plist files, its hardware registry and its kernel values. The helpers write through
 * platform::resolve, the same mapping the code under test reads through.
 */
#include "device_info/identity.h"

#include <gmock/gmock.h>

#include "async/testing.h"
#include "events/capture.h"
#include "platform/paths.h"
#include "platform/private_files.h"
#include "platform/temporary_root.h"

namespace device_info {
namespace {

void put(const std::string& path, const std::string& content) {
  EXPECT_TRUE(platform::write_private_file(platform::resolve(path), content));
}

// The first argument is a prefix to the usual path: empty for the system's own file,
// "/System/Cryptexes/OS" for the one that is tried first.
void put_version(const std::string& below, const std::string& version) {
  put(below + "/System/Library/CoreServices/SystemVersion.plist",
      "<plist><dict><key>ProductVersion</key><string>" + version + "</string></dict></plist>");
}

TEST(Identity, TheVersionOfARapidResponseComesFirst) {
  platform::TemporaryRoot root;
  events::Capture log;
  EXPECT_EQ(read_version_info().error().message(),
            R"(Failed to read plist file: "/System/Library/CoreServices/SystemVersion.plist")");
  put_version("", "15.1");
  EXPECT_EQ(read_version_info()->semver(), "15.1.0");
  put_version("/System/Cryptexes/OS", "15.1.1");
  EXPECT_EQ(read_version_info()->semver(), "15.1.1");
  // The one line comes from the first call, where both files were missing. Falling back from the
  // first file to the second logs nothing.
  EXPECT_EQ(log.lines().size(), 1);
}

ASYNC_TEST_ON_THREADS(Identity, TheSerialNumberIsReadOnceAndTheUniqueIdEachTime) {
  platform::TemporaryRoot root;
  // The second round writes "other" but still expects "C02", since the cache outlives the round.
  // It lasts as long as the process, so an earlier read of the serial number there would break
  // this test.
  for (std::string serial : {"C02", "other"}) {
    put("/var/db/platform/io_registry/IOPlatformSerialNumber", serial);
    EXPECT_EQ(co_await get_serial_number(), "C02");
    auto id = uuid::Uuid::random();
    put("/var/db/platform/system_control/kern.uuid", " kern.uuid" + id.to_text() + " ");
    EXPECT_EQ(get_device_unique_id(), id);
  }
}

}  // namespace
}  // namespace device_info
