// Whatever version is installed, and however that ends, the Mac soon has a network again, and a
// client that works.
//
// A walk takes some steps at random: another version, also one whose daemon does not start, while
// processes are killed or the power fails, with the app open or not. After each step the Mac must
// be protected, by the version that was installed or by the one before. At the end the client is
// removed, from a terminal that somebody closes. `./test versions` runs any number of them.

#include <fmt/format.h>

#include <filesystem>
#include <iostream>
#include <random>
#include <thread>

#include "daemon_status/daemon_status.h"
#include "fs/file.h"
#include "paths/paths.h"
#include "platform/paths.h"
#include "scenarios/flavour.h"
#include "scenarios/protected.h"
#include "scenarios/updates.h"

namespace scenarios {
namespace {

using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

// A slow machine needs more than a Mac, for which this is a minute.
constexpr auto longest_recovery = 3min;

using Seed = unsigned;

struct Release {
  std::string version;
  bool is_broken = false;
};
const Release releases[] = {{"2026.9.3928.0"}, {"2026.9.3929.0"}, {"2026.9.3930.0", true}};

// What happens while a version is being installed, some time after its beginning.
enum class Mishap : std::uint8_t {
  none,
  power_cut,
  daemon_killed,
  updater_killed,
  daemon_stopped,
  app_killed,
  extension_killed,
  extension_stopped,
};
constexpr std::string_view mishaps[] = {
    "nothing else",     "a power cut",       "the daemon is killed",    "the updater is killed",
    "the daemon hangs", "the app is killed", "the extension is killed", "the extension hangs"};

// Who carries the tunnel, and for the extension, whose VPN configuration it has.
enum class Tunnel : std::uint8_t { daemons, extensions, deployed };
Tunnel tunnel_of(Seed seed) { return static_cast<Tunnel>(seed % 3); }
Carrier carrier_of(Seed seed) {
  if (tunnel_of(seed) != Tunnel::daemons) return {"h3", "network_extension"};
  return {seed % 2 ? "h3" : "wireguard", "daemon"};
}

class VersionWalk : public ProtectedMac, public testing::WithParamInterface<Seed> {
 protected:
  VersionWalk() : ProtectedMac(carrier_of(GetParam())) {}

  void SetUp() override {
    if (!bed) return;
    mac.leave_daemon_to_launchd();
    log_in_as_nobody();
    enrol_for_carrier();
    connect();
    if (tunnel_of(GetParam()) == Tunnel::deployed) mac.answer_for_extension("manage");
    for (const Release& release : releases) {
      const std::string file =
          release.is_broken ? pack_broken(release.version) : pack(release.version);
      bed({"package", release.version, file});
      packages_.push_back(file);
    }
  }

  void TearDown() override {
    ProtectedMac::TearDown();
    if (HasFailure()) std::cout << "---- The same again: ./test versions " << GetParam() << " 1\n";
  }

  void step() {
    open_or_quit_app();
    const std::size_t which = random(std::size(releases));
    const bool by_updater = random(2) == 0;
    const auto mishap = static_cast<Mishap>(random(std::size(mishaps)));
    const auto moment = 1ms * random(9000);
    tell(fmt::format("{}{} is installed by {}; after {} ms {}", releases[which].version,
                     releases[which].is_broken ? ", which does not start," : "",
                     by_updater ? "the updater" : "an administrator", moment / 1ms,
                     mishaps[std::to_underlying(mishap)]));
    std::optional<bed::Process> installer;
    if (by_updater) {
      const UpdateRequest request = download(releases[which].version);
      request.install();
      wait_patiently("the installation", [&] { return is_installing(); });
    } else {
      installer.emplace(start_installer(mac, packages_[which]));
    }
    std::this_thread::sleep_for(moment);
    suffer(mishap);
    wait_patiently("the end of the installation",
                   [&] { return !is_installing() && !(installer && installer->running()); });
    expect_to_be_soon_protected();
    EXPECT_NE(installed_version(), "2026.9.3930.0");
    const bool can_stay = mishap != Mishap::power_cut && mishap != Mishap::updater_killed &&
                          mishap != Mishap::daemon_stopped;
    if (!releases[which].is_broken && can_stay) {
      EXPECT_EQ(installed_version(), releases[which].version)
          << (installer ? installer->wait().errors : "")
          << fs::read_to_string_nofollow(paths::app_data_path() + "/postinstall.log").value_or("");
    }
  }

  // Also while another version is being installed.
  void remove_client() {
    const std::string updater = mac.program("vayl-updater");
    const std::size_t which = random(2 * std::size(releases));
    std::optional<bed::Process> installer;
    if (which < packages_.size()) {
      installer.emplace(start_installer(mac, packages_[which]));
      std::this_thread::sleep_for(1ms * random(5000));
    }
    tell(fmt::format("the client is removed{}", installer ? " during an installation" : ""));
    bed::Process removing = mac.start({updater, "--uninstall-teardown"});
    wait_patiently("a first word", [&] { return !removing.output().empty(); });
    std::this_thread::sleep_for(1ms * random(3000));
    if (removing.running()) ::kill(removing.id(), SIGHUP);
    wait_patiently("the end of the removal", [&] { return !removing.running(); });
    const auto removed = removing.wait();
    EXPECT_EQ(removed.status, 0) << removed.errors;
    EXPECT_EQ(way(), "direct");
    EXPECT_EQ(bed.devices().size(), 0);
    EXPECT_FALSE(std::filesystem::exists(updater));
  }

 private:
  std::size_t random(std::size_t end) { return engine_() % end; }

  static void tell(const std::string& event) { std::cout << event << "\n" << std::flush; }

  // A daemon that has started during an installation deletes its request at the end, and then ends
  // the updater. It knows of no other request. One that has not started leaves all as it is.
  void wait_for_end_of_last_request() const {
    const auto end = Clock::now() + 20s;
    while (last_request_ && last_request_->exists() && Clock::now() < end)
      std::this_thread::sleep_for(500ms);
    std::this_thread::sleep_for(2s);
  }

  // Tries three times, since a step that has stopped or killed the extension can break a download
  // off for good.
  UpdateRequest download(const std::string& version) {
    for (int tries = 0; tries < 3; ++tries) {
      wait_for_end_of_last_request();
      const UpdateRequest request(version, bed({"package", "key"}));
      last_request_ = request;
      start_updater(mac);
      std::string status;
      wait_patiently("the download", [&] {
        status = request.status();
        return !status.empty() && !status.starts_with("downloading");
      });
      if (status == "downloaded") return request;
      tell(status);
    }
    throw std::runtime_error("the updater cannot download " + version);
  }

  void open_or_quit_app() {
    const bool is_open = app_ && app_->running();
    if (random(2) == 0) return;
    tell(is_open ? "the app is quit" : "the app is opened");
    if (is_open) {
      app_->stop();
    } else {
      app_.emplace(mac.start(
          {"--nobody", "env", "QT_QPA_PLATFORM=offscreen", mac.program("../MacOS/Quorvane Vayl")}));
    }
  }

  std::vector<int> processes(const std::string& path) const {
    std::istringstream listed(mac.run({"pgrep", "--full", platform::resolve(path)}).output);
    return {std::istream_iterator<int>(listed), {}};
  }
  void signal(const std::string& path, int signal) const {
    for (int process : processes(path)) ::kill(process, signal);
  }
  bool is_installing() const {
    return !processes("/usr/sbin/installer").empty() ||
           std::filesystem::exists(paths::app_data_path() + "/installation") ||
           vayl_db::updater::installation_lock_exists();
  }

  void suffer(Mishap mishap) {
    const std::string programs = "/Applications/Quorvane Vayl.app/Contents/Resources/";
    switch (mishap) {
      case Mishap::none:
        return;
      case Mishap::daemon_killed:
        return signal(programs + "QuorvaneVayl", SIGKILL);
      case Mishap::daemon_stopped:
        return signal(programs + "QuorvaneVayl", SIGSTOP);
      case Mishap::updater_killed:
        return signal(programs + "vayl-updater", SIGKILL);
      case Mishap::app_killed:
        return signal("/Applications/Quorvane Vayl.app/Contents/MacOS/Quorvane Vayl", SIGKILL);
      case Mishap::extension_killed:
      case Mishap::extension_stopped:
        if (auto extension = mac.extension_id())
          ::kill(*extension, mishap == Mishap::extension_killed ? SIGKILL : SIGSTOP);
        return;
      case Mishap::power_cut:
        mac.cut_power();
        mac.start_daemon();
    }
  }

  void expect_to_be_soon_protected() {
    const auto begin = Clock::now();
    std::string flaw;
    while (!(flaw = find_flaw()).empty() && Clock::now() < begin + longest_recovery)
      std::this_thread::sleep_for(500ms);
    tell(fmt::format("{} after {} s with {}", flaw.empty() ? "protected" : flaw,
                     (Clock::now() - begin) / 1s, installed_version()));
    ASSERT_EQ(flaw, "");
  }
  std::string find_flaw() {
    const auto status = try_to_ask(request::GetDaemonStatus{});
    if (!status) return "the daemon does not answer";
    if (!status->to_text().contains("Connected")) return status->to_text();
    return way() == "tunnel" ? "" : "no way through the tunnel";
  }

  std::mt19937 engine_{GetParam()};
  std::vector<std::string> packages_;
  std::optional<UpdateRequest> last_request_;
  std::optional<bed::Process> app_;
};

INSTANTIATE_TEST_SUITE_P(, VersionWalk,
                         testing::Range(from_environment("VERSIONS_SEED", 1),
                                        from_environment("VERSIONS_SEED", 1) +
                                            from_environment("VERSIONS_WALKS", 1)));

TEST_P(VersionWalk, LeavesAMacWithANetworkAndAClient) {
  for (int steps = 4; steps > 0 && !HasFailure(); --steps) step();
  if (!HasFailure()) remove_client();
}

}  // namespace
}  // namespace scenarios
