// The disk is full for a while, and the daemon restarts later.

#include <filesystem>

#include "fs/file.h"
#include "paths/paths.h"
#include "scenarios/protected.h"

namespace scenarios {
namespace {

namespace files = std::filesystem;

// A small disk for the daemon's data. Programs see it that are started later.
class Disk {
 public:
  Disk() {
    paths::create_data_dir().value();
    run({"/bin/mount", "-t", "tmpfs", "-o", "size=16m,mode=755", "tmpfs", paths::app_data_path()});
  }
  Disk(const Disk&) = delete;
  ~Disk() { run({"/bin/umount", "--lazy", paths::app_data_path()}); }

  void fill() const { run({"/bin/sh", "-c", "! cat /dev/zero >\"$0\" 2>/dev/null", ballast()}); }
  void make_room() const { files::remove(ballast()); }

 private:
  static std::string ballast() { return paths::app_data_path() + "/ballast"; }
  static void run(const bed::Words& words) {
    auto outcome = bed::Process(words).wait();
    EXPECT_EQ(outcome.status, 0) << outcome.errors;
  }
};

class FullDisk : public Protected {
 protected:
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
  bed::wait_until("the switch to be stored", [] {
    auto stored = fs::read_to_string_nofollow(paths::app_settings_path());
    return stored.value_or("").contains(R"("always_on": true)");
  });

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
  EXPECT_EQ(bed.devices().size(), 1);
}

}  // namespace
}  // namespace scenarios
