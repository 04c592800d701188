// Whatever has become of the daemon's files, the Mac starts protected, with the enrolment that it
// had.
//
// Before each start the daemon is killed, and one of its files is damaged, the keychain refuses the
// first reads, or the clock is wrong until the system has set it. The seed decides on all of that.
// `./test storm` runs any number of them.

#include <fmt/chrono.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>

#include <filesystem>
#include <fstream>
#include <functional>
#include <iostream>
#include <random>
#include <thread>

#include "fs/file.h"
#include "paths/paths.h"
#include "platform/paths.h"
#include "scenarios/flavour.h"
#include "scenarios/protected.h"

namespace scenarios {
namespace {

namespace files = std::filesystem;
using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr std::chrono::seconds longest_start = is_sanitized ? bed::patience : 60s;
constexpr int starts = 6;

// ---- What becomes of a file ----

std::string content_of(const std::string& path) {
  const auto bytes = fs::read_nofollow(path);
  return bytes ? std::string(bytes->begin(), bytes->end()) : "";
}

void write(const std::string& path, const std::string& content) {
  files::remove_all(path);
  std::ofstream(path, std::ios::binary) << content;
}

void remove(const std::string& path, std::mt19937&) { files::remove_all(path); }

void empty(const std::string& path, std::mt19937&) { write(path, ""); }

void cut_off(const std::string& path, std::mt19937& random) {
  const std::string content = content_of(path);
  write(path, content.substr(0, random() % (content.size() + 1)));
}

void change_a_byte(const std::string& path, std::mt19937& random) {
  std::string content = content_of(path);
  if (!content.empty()) content[random() % content.size()] ^= char(1 + random() % 255);
  write(path, content);
}

void make_a_folder(const std::string& path, std::mt19937&) {
  files::remove_all(path);
  files::create_directories(path + "/occupied");
}

// The daemon, as root, may read every plain file, and a device like this one has nothing to read.
void make_unreadable(const std::string& path, std::mt19937&) {
  files::remove_all(path);
  if (::mknod(path.c_str(), S_IFCHR | 0600, makedev(1, 3)) != 0)
    throw std::system_error(errno, std::generic_category(), "mknod");
}

// Positions of the numbers, booleans and nulls among the members.
std::vector<std::size_t> find_plain_values(const std::string& json) {
  std::vector<std::size_t> found;
  for (auto end = json.find("\":"); end != json.npos; end = json.find("\":", end + 2)) {
    const auto value = json.find_first_not_of(' ', end + 2);
    if (value != json.npos && std::isalnum(json[value])) found.push_back(value);
  }
  return found;
}

// A later version has given a value another type, or has changed the tables of the database.
void take_from_a_later_version(const std::string& path, std::mt19937& random) {
  std::string content = content_of(path);
  constexpr std::size_t last_byte_of_the_databases_version = 63;
  if (content.starts_with("SQLite format 3")) content[last_byte_of_the_databases_version] = 99;
  if (const auto values = find_plain_values(content); !values.empty()) {
    const auto value = values[random() % values.size()];
    content.replace(value, content.find_first_of(",}\n", value) - value,
                    R"({"invented": "later"})");
  }
  write(path, content);
}

struct Damage {
  std::string_view name;
  void (*inflict)(const std::string& path, std::mt19937& random);
};
constexpr Damage damages[] = {
    {"is missing", remove},
    {"is empty", empty},
    {"is cut off", cut_off},
    {"has another byte", change_a_byte},
    {"is a folder", make_a_folder},
    {"cannot be read", make_unreadable},
    {"is of a later version", take_from_a_later_version},
};

// ---- The stories ----

struct Trouble {
  std::string name;
  std::function<void()> end = [] {};
};

constexpr std::chrono::seconds clock_errors[] = {5min,
                                                 -5min,
                                                 std::chrono::days(3),
                                                 -std::chrono::days(3),
                                                 std::chrono::years(30),
                                                 -std::chrono::years(30)};

using Seed = unsigned;

const std::vector<Carrier> carriers = {
    {"h3", "daemon"},        {"wireguard", "daemon", "consumer"}, {"h3", "network_extension"},
    {"wireguard", "daemon"}, {"h2", "daemon", "consumer"},
};
const Carrier& carrier_of(Seed seed) { return carriers[seed % carriers.size()]; }

// Every other round of the carriers, organisations want keys that the hardware keeps. Consumers
// have no policy that could.
bool has_hardware_key(Seed seed) {
  return seed / carriers.size() % 2 == 0 && carrier_of(seed).organization != "consumer";
}

class StartStorm : public ProtectedMac, public testing::WithParamInterface<Seed> {
 protected:
  StartStorm() : ProtectedMac(carrier_of(GetParam())) {}

  void TearDown() override {
    ProtectedMac::TearDown();
    if (HasFailure()) std::cout << "---- The same again: ./test storm " << GetParam() << " 1\n";
  }

  Trouble make_trouble() {
    const auto kind = random_() % 8;
    return kind == 0 ? silence_keychain() : kind == 1 ? set_clock_wrong() : damage_a_file();
  }

  static void tell(const std::string& event) {
    std::cout << fmt::format("{:%T}  {}\n", std::chrono::system_clock::now(), event) << std::flush;
  }

 private:
  Trouble damage_a_file() {
    // Most of the files are logs, which matter least.
    std::string name = any_file();
    if (name.starts_with("qzvayl_")) name = any_file();
    const std::string path = paths::app_data_path() + "/" + name;
    const Damage& damage = damages[random_() % std::size(damages)];
    // A missing file looks like that of a Mac whose switch was never on.
    if (path == paths::app_settings_path() && damage.inflict == remove) return {"nothing"};
    damage.inflict(path, random_);
    return {fmt::format("{} {}", name, damage.name)};
  }

  std::string any_file() {
    std::vector<std::string> names;
    for (const auto& entry : files::directory_iterator(paths::app_data_path())) {
      if (entry.path() != paths::mdm_path_override()) names.push_back(entry.path().filename());
    }
    std::ranges::sort(names);
    return names[random_() % names.size()];
  }

  Trouble silence_keychain() {
    const std::string item =
        platform::resolve("/var/db/platform/keychain/passwords/VAYL/VAYLSecret");
    files::rename(item, item + ".kept");
    // A link there cannot be read, but replaced at once. A moment without the item would say that
    // there is no registration.
    files::create_symlink("/dev/null", item);
    return {"the keychain is silent", [=, pause = any_pause()] {
              std::this_thread::sleep_for(pause);
              files::rename(item + ".kept", item);
            }};
  }

  Trouble set_clock_wrong() {
    const auto error = clock_errors[random_() % std::size(clock_errors)];
    mac.set_clock(error);
    return {fmt::format("the clock is {} ahead", error), [this, pause = any_pause()] {
              std::this_thread::sleep_for(pause);
              mac.set_clock({});
            }};
  }

  std::chrono::seconds any_pause() { return std::chrono::seconds(random_() % 15); }

  std::mt19937 random_{GetParam()};
};
INSTANTIATE_TEST_SUITE_P(, StartStorm,
                         testing::Range(from_environment("STORM_SEED", 1),
                                        from_environment("STORM_SEED", 1) +
                                            from_environment("STORM_BURSTS", 3)),
                         [](const auto& info) {
                           return fmt::format("{}_{}{}", info.param,
                                              testing::PrintToString(carrier_of(info.param)),
                                              has_hardware_key(info.param) ? "_hardware_key" : "");
                         });

TEST_P(StartStorm, LeavesTheMacProtectedWithItsEnrolment) {
  enrol_for_carrier(has_hardware_key(GetParam()) ? "<key>hardware_backed_registration</key><true/>"
                                                 : "");
  connect();
  watch();
  const std::string id = registration_id();
  for (int left = starts; left > 0 && !HasFailure(); --left) {
    from_now_on(Terms::searching);
    mac.stop_daemon(SIGKILL);
    const Trouble trouble = make_trouble();
    SCOPED_TRACE(trouble.name);
    tell(trouble.name);
    const auto began = Clock::now();
    start();
    trouble.end();
    wait_for_protection();
    const std::chrono::duration<double> start = Clock::now() - began;
    tell(fmt::format("protected after {:.1f} s", start.count()));
    EXPECT_LE(start, longest_start);
    EXPECT_EQ(registration_id(), id);
    EXPECT_EQ(bed.devices().size(), 1);
    EXPECT_THAT(take_leaks(), testing::IsEmpty());
    EXPECT_FALSE(can_bypass());
  }
}

}  // namespace
}  // namespace scenarios
