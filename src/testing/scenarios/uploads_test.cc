// The reports that a device uploads to the service. The test bed refuses each one whose form does
// not fit its kind.

#include <sys/stat.h>

#include <algorithm>
#include <filesystem>
#include <fstream>

#include "paths/paths.h"
#include "scenarios/product.h"

namespace scenarios {
namespace {

using namespace testing;

// Makes a device produce crash reports, reports of its state and statistics, and checks on the bed
// what arrived and under which registration. A forced panic leaves a .json file, which the daemon
// uploads and removes after a restart, while the other two kinds depend on the enrolment. The
// helpers look at both ends, the bed's requests and the crash folder.
class Uploads : public Product {
 protected:
  // Selects by the body, so that a report of some other crash does not change the count.
  std::vector<bed::Request> crash_reports(const std::string& text) const {
    auto found = bed.requests("crash_report");
    std::erase_if(found, [&](const auto& request) { return !request.body.contains(text); });
    return found;
  }
  // Goes by the extension alone, so the planted link, pipe and large file count as well.
  static bool has_crash_files() {
    auto is_event = [](const auto& entry) { return entry.path().extension() == ".json"; };
    return std::ranges::any_of(std::filesystem::directory_iterator(paths::crash_reports_path()),
                               is_event);
  }
};

TEST_F(Uploads, OfACrashComeOnceAfterAnOutageAndARestart) {
  enrol();
  // With TCP and UDP both blocked, neither HTTP over TCP nor QUIC can carry the report.
  bed({"block", "tcp"});
  bed({"block", "udp"});
  EXPECT_FALSE(try_to_ask(request::ForcePanic{}));
  bed::wait_until("the crash event", has_crash_files);

  const std::string folder = paths::crash_reports_path() + "/";
  const std::string planted[] = {folder + "gui_1.json", folder + "gui_2.json",
                                 folder + "gui_3.json"};
  std::filesystem::create_symlink(paths::system_reg_config_path(), planted[0]);
  // Opening a pipe for reading normally blocks until somebody writes, which would hang a careless
  // reader.
  ASSERT_EQ(::mkfifo(planted[1].c_str(), 0666), 0);
  std::ofstream(planted[2]) << "{}";
  // Grows the two bytes to 1 GiB without writing the rest.
  std::filesystem::resize_file(planted[2], 1 << 30);

  kill_and_start();
  mac.wait_for_log("Failed to upload crash report");
  // A failed upload must leave the event for the next start.
  EXPECT_TRUE(has_crash_files());
  bed({"unblock"});
  kill_and_start();
  bed::wait_until("the folder to be empty", [] { return !has_crash_files(); });
  // Another start, to show that a report already sent is not sent again.
  kill_and_start();

  auto reports = crash_reports("Forced panic from IPC");
  ASSERT_THAT(reports, SizeIs(1));
  EXPECT_EQ(reports[0].status, 200);
  EXPECT_THAT(reports[0].path, StartsWith("/v1/accounts/"));
  // The planted link may go, but not the registration file it points to.
  EXPECT_TRUE(std::filesystem::exists(paths::system_reg_config_path()));
}

TEST_F(Uploads, OfACrashStayInFedrampHighWithoutAnEnrolment) {
  mac.write_managed_policy(
      "<key>organization</key><string>acme</string>"
      "<key>environment</key><string>fedramp_high</string>");
  start();
  EXPECT_FALSE(try_to_ask(request::ForcePanic{}));
  bed::wait_until("the crash event", has_crash_files);
  kill_and_start();
  const auto report = bed.wait_for_request("crash_report");
  EXPECT_EQ(report.status, 200);
  EXPECT_THAT(report.host, StartsWith("fed."));
}

TEST_F(Uploads, OfTheDevicesStateFollowAnEnrolment) {
  start();
  EXPECT_THAT(ask(request::GetSystemLoad{}), HasSubstr(R"("num_cpus":)"));
  EXPECT_THAT(bed.requests("device_state"), IsEmpty());
  // Set before the enrolment, so that the device's first policy already asks for the reports.
  bed.set_policy(R"({"collect_device_active_state": true})");
  ask(request::GuildRegistration{sign_in_token()});
  auto report = bed.wait_for_request("device_state");
  EXPECT_EQ(report.status, 200);
  EXPECT_THAT(report.body, AllOf(HasSubstr(R"("interfaces":[{"name":"en0")"),
                                 HasSubstr(R"("system":)"), HasSubstr(R"("wake_state":"awake")")));
}

TEST_F(Uploads, OfStatisticsAreForOrganisations) {
  start();
  EXPECT_EQ(status_of(request::UploadStats{}), "MissingRegistration");
  ask(request::GuildRegistration{sign_in_token()});
  ask(request::UploadStats{});  // may come before anything has been counted for this organisation
  EXPECT_EQ(bed.wait_for_request("report_aggregate_stats").status, 200);
  ask(request::UploadStats{});
  bed::wait_until("the statistics of the bus", [&] {
    // Searches all reports, since the first may hold nothing about the bus yet.
    return std::ranges::any_of(bed.requests("report_aggregate_stats"), [](const auto& report) {
      return report.status == 200 && report.body.contains("message_bus.");
    });
  });

  // Replaces the organisation's registration by one without an organisation, so the refusal now
  // names the account type and no longer a missing registration.
  ask(request::DeleteRegistration{});
  ask(request::NewRegistration{});
  EXPECT_EQ(status_of(request::UploadStats{}), "InvalidAccountType");
}

}  // namespace
}  // namespace scenarios
