// The disk is full for a while, and the daemon restarts later.

#include <filesystem>

#include "fs/file.h"
#include "paths/paths.h"
#include "scenarios/disk.h"
#include "scenarios/protected.h"

namespace scenarios {
namespace {

namespace files = std::filesystem;

class FullDisk : public Protected {
 protected:
  // Each story creates the disk before it enrols or starts the daemon, and chooses when to fill
  // it.
  std::optional<Disk> disk_;
};
TELL_WITH(FullDisk, (std::vector<Carrier>{{"h3", "daemon"}}));

TEST_P(FullDisk, ForgetsNeitherTheSwitchNorTheRegistration) {
  disk_.emplace();
  enrol_for_carrier();
  disk_->fill();
  mac.cli({"connect"});
  bed.set_policy(R"({"support_url": "https://help.acme.example"})");
  ask(request::RefreshRegistration{});
  disk_->make_room();
  // Reads the file itself, since the daemon could answer from memory. A file that is missing or
  // unreadable counts as not yet stored.
  bed::wait_until("the switch to be stored", [] {
    auto stored = fs::read_to_string_nofollow(paths::app_settings_path());
    return stored.value_or("").contains(R"("always_on": true)");
  });

  // Without a network the restarted daemon can fetch nothing, so "No Network" shows that it found
  // its registration on the disk.
  bed({"uplink", "none"});
  kill_and_start();
  wait_for_status("No Network");
  bed({"uplink", "home"});
  wait_for_protection();
}

TEST_P(FullDisk, DuringTheEnrolmentIsMadeUpForInTheNextNetwork) {
  disk_.emplace();
  start_for_carrier();
  disk_->fill();
  mac.cli({"registration", "token", bed.sign_in_url()});
  bed({"uplink", "none"});
  disk_->make_room();
  mac.cli({"connect"});
  files::remove(paths::system_reg_config_path());  // a later fetch may have found room for it

  kill_and_start();
  wait_for_status("Registration Missing");
  bed({"uplink", "home"});
  wait_for_protection();
  // Making up for the enrolment must not register the Mac a second time.
  EXPECT_EQ(bed.devices().size(), 1);
}

}  // namespace
}  // namespace scenarios
