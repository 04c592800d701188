/*
 * Runs whole collections against a temporary root with two users, and checks what the archives
 * hold for whom. Shell scripts take the place of some system commands, so their output is known.
 * The limits passed in decide which collections can end: the commands get 5s less than the
 * request, and a second firewall sample needs more than 5s. Further tests make a database and a
 * home unresponsive, and check redaction, captures, crash reports and user names. Files are given
 * to other owners, for which the tests have to run as root.
 */
#include "privileged_collection/privileged_collection.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <linux/fuse.h>
#include <poll.h>
#include <sqlite3.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/uio.h>
#include <unistd.h>

#include <cstring>
#include <filesystem>
#include <fstream>
#include <map>
#include <thread>

#include "async/join.h"
#include "async/testing.h"
#include "fs/file.h"
#include "paths/paths.h"
#include "platform/paths.h"
#include "platform/temporary_root.h"
#include "platform/users.h"
#include "privileged_collection/collections.h"
#include "privileged_collection/crash_reports.h"
#include "registration/registration_config.h"
#include "text/bytes.h"
#include "vayl_db/migrations.h"
#include "zip/reader.h"

namespace privileged_collection {
namespace {

using namespace std::chrono_literals;
using testing::AllOf;
using testing::Contains;
using testing::HasSubstr;
using testing::Key;
using testing::Not;
using testing::Pair;
using testing::StartsWith;
using Entries = std::map<std::string, std::string>;

// A Mac with two users, who both have the product's logs.
struct Mac {
  Mac() {
    std::filesystem::create_directories(paths::app_data_path());
    for (const platform::User& account : {daemon, games}) {
      // Only this one of the three logs is written; the others are missing, and must not appear as
      // empty entries.
      write(account.home + "/Library/Logs/Quorvane/ipc.log", "log of " + account.name, account.id);
    }
    // Quick answers in the place of the packet filter.
    write(platform::resolve("/sbin/pfctl"), "#!/bin/sh\necho \"$@\"", 0);
    write(platform::resolve("/usr/sbin/lsof"), "#!/bin/sh\necho sockets", 0);
  }

  static void write(const std::string& path, const std::string& content, std::uint32_t owner) {
    std::filesystem::create_directories(std::filesystem::path(path).parent_path());
    std::ofstream(path) << content;
    // Executable, since some of the files are scripts that the collections run.
    std::filesystem::permissions(path, std::filesystem::perms(0700));
    // The group -1 leaves the group as it is. A failure is recorded, but the test goes on.
    if (::chown(path.c_str(), owner, static_cast<gid_t>(-1)) != 0) ADD_FAILURE() << "needs root";
  }
  static void crash(const std::string& home, const std::string& name, const std::string& program,
                    std::chrono::minutes age, std::uint32_t owner = 0) {
    std::string path = home + "/Library/Logs/DiagnosticReports/" + name;
    // The header is JSON on a line of its own, and "frames" after it is not, so a parser given the
    // whole file would fail.
    write(path, R"({"app_name":")" + program + "\",\"version\":1}\nframes", owner);
    // Comes after the writing, which would set the time to now.
    std::filesystem::last_write_time(path, std::filesystem::file_time_type::clock::now() - age);
  }

  platform::TemporaryRoot root;
  platform::User daemon = *platform::find_user("daemon");
  platform::User games = *platform::find_user("games");
};

// Unpacks the archive into a map from name to content. value() throws if the archive is broken,
// which fails the test.
Entries entries_of(const std::string& path) {
  Entries entries;
  auto file = fs::open_nofollow(path).value();
  auto reader = zip::Reader::open(file).value();
  while (auto entry = reader.next().value())
    entries[entry->name] = text::characters_of(reader.read(10 << 20).value());
  return entries;
}

ASYNC_TEST_ON_THREADS(PrivilegedCollection, HoldsWhatTheRequesterMaySee) {
  Mac mac;
  // Creates the database, without which its two entries would hold only error messages.
  CO_ASSERT(vayl_db::run_migrations(paths::vayl_db_path()));
  // The process number gives the archive its name, and the user its owner.
  auto path = co_await handle_daemon_info_collection({4711, {mac.daemon.id}});
  CO_ASSERT(path);
  EXPECT_EQ(platform::unresolve(*path),
            "/Library/Application Support/Quorvane/vayl-diag-partials/4711.zip");
  struct stat status;
  CO_ASSERT(::stat(path->c_str(), &status) == 0);
  EXPECT_EQ(status.st_uid, mac.daemon.id);
  EXPECT_EQ(status.st_mode & 0777, 0600u);

  Entries entries = entries_of(*path);
  EXPECT_THAT(entries, Contains(Pair("ipc-daemon.log", "log of daemon")));
  EXPECT_THAT(entries, Not(Contains(Key("ipc-games.log"))));
  // The default limit leaves enough time for everything, including the wait for the second sample.
  EXPECT_THAT(entries, Not(Contains(Key("not-collected.txt"))));
  EXPECT_THAT(entries["firewall-rules.txt"], HasSubstr("-a com.quorvane.vayl_svc -s rules\n"));
  // The pfctl script prints its arguments, so the listing of anchors is the line "-s Anchors -v".
  // That line is taken as the name of one anchor and comes back after "-a" in the next command.
  EXPECT_THAT(entries["firewall-pf-anchors.txt"], HasSubstr("-a -s Anchors -v -s rules -v\n"));
  EXPECT_THAT(entries["firewall-pf-info-samples.txt"],
              AllOf(StartsWith("===== Sample 1 at "), HasSubstr("===== Sample 2 at ")));
  EXPECT_THAT(entries["bound-dns-ports.txt"], HasSubstr("sockets"));
  EXPECT_THAT(entries["vayl.db"], StartsWith("SQLite format 3"));
  EXPECT_THAT(entries["vayl-db.txt"], HasSubstr("=== "));
  // Names that end with a slash are folders, which have no content.
  for (const auto& [name, content] : entries)
    EXPECT_TRUE(name.ends_with('/') || !content.empty()) << name;

  // Runs as an ordinary user, so what it gets beyond that user's files can come only from the
  // scope registered below.
  const Requester collector{2, {mac.daemon.id}};
  const OnBehalf administrator(collector, Scope::all_users());
  // Root sees all users by itself, the collector through its registration. With 8s the commands
  // get 3s, so the second sample is skipped and the test does not wait for it.
  for (Requester all : {Requester{1, {0}}, collector}) {
    path = co_await handle_daemon_info_collection(all, 8s);
    CO_ASSERT(path);
    EXPECT_THAT(entries_of(*path),
                AllOf(Contains(Key("ipc-daemon.log")), Contains(Key("ipc-games.log"))));
  }
  // The number of a process that has ended is soon another's.
  const users::UserId stranger{mac.games.id};
  // Same process number as the registered collector, but another user: the registration must not
  // apply.
  EXPECT_EQ(user_behind({collector.process, stranger}), stranger);
}

// While it lives, readers of the database wait for seconds.
struct LockedDatabase {
  LockedDatabase() {
    sqlite3_open(paths::vayl_db_path().c_str(), &database);
    // The table is committed before the transaction begins, so the file is a real database and not
    // an empty one. The exclusive transaction stays open and keeps other connections from reading.
    EXPECT_EQ(
        sqlite3_exec(database, "CREATE TABLE t (x); BEGIN EXCLUSIVE", nullptr, nullptr, nullptr),
        SQLITE_OK);
  }
  // Closing the connection rolls the transaction back and frees the lock.
  ~LockedDatabase() { sqlite3_close(database); }

  sqlite3* database = nullptr;
};

ASYNC_TEST_ON_THREADS(PrivilegedCollection, NamesWhatTakesTooLong) {
  Mac mac;
  LockedDatabase locked;
  // Prints first and then hangs, to show that output from before the time limit is kept.
  Mac::write(platform::resolve("/usr/sbin/lsof"), "#!/bin/sh\necho some sockets\nsleep 60", 0);
  Requester requester{1, {mac.daemon.id}};
  // Both requests come from the same user at the same time. The first is admitted, and the second
  // is refused at once instead of waiting for its turn.
  auto [path, second] = co_await async::join(handle_daemon_info_collection(requester, 6s),
                                             handle_daemon_info_collection(requester, 6s));
  CO_ASSERT(path);
  EXPECT_EQ(second.error().message(), "A collection of this user is already running");
  Entries entries = entries_of(*path);
  // With 6s the collecting ends after 3s, while the readers of the database still wait for the
  // lock.
  EXPECT_THAT(entries["not-collected.txt"], HasSubstr("vayl.db: it took too long\n"));
  // The commands end after about 1s, which leaves time to report the one that was cut off.
  EXPECT_THAT(entries["bound-dns-ports.txt"],
              AllOf(HasSubstr("some sockets\n"), HasSubstr("Timed out after ")));
  // That 1s is shorter than the interval between samples.
  EXPECT_THAT(entries["firewall-pf-info-samples.txt"], HasSubstr("\nSkipped sample 2: the "));
}

// A file that can be opened, but whose readers wait until this goes, as on a server that is gone.
class SilentFile {
 public:
  SilentFile(std::string path, std::uint32_t owner)
      : path_(std::move(path)), owner_(owner), device_(::open("/dev/fuse", O_RDWR | O_CLOEXEC)) {
    // The mount covers a single file, so its root is a regular file with the mode 0600 and not a
    // directory. allow_other lets users other than the one who mounted it reach the file.
    const std::string options =
        "fd=" + std::to_string(device_.get()) + ",rootmode=100600,user_id=0,group_id=0,allow_other";
    // The file must exist already, as it is the mount point. Without the right to mount this
    // fails, and the object tells so through its bool.
    is_mounted_ = ::mount("silent", path_.c_str(), "fuse", 0, options.c_str()) == 0;
    if (is_mounted_) serving_ = std::jthread([this](const std::stop_token& stop) { serve(stop); });
  }
  ~SilentFile() {
    if (is_mounted_) ::umount2(path_.c_str(), MNT_FORCE | MNT_DETACH);  // ends the waiting
  }
  explicit operator bool() const { return is_mounted_; }

 private:
  void serve(const std::stop_token& stop) {
    std::vector<char> buffer(1 << 16);
    // Answers what is needed to look at the file, open it and close it. A request to read matches
    // none of the branches and gets no answer, which is what keeps its reader waiting.
    while (!stop.stop_requested()) {
      pollfd request{.fd = device_.get(), .events = POLLIN, .revents = 0};
      // The timeout of 50ms lets the loop notice a stop although no request comes.
      if (::poll(&request, 1, 50) <= 0 || ::read(device_.get(), buffer.data(), buffer.size()) <= 0)
        continue;
      fuse_in_header header;
      ::memcpy(&header, buffer.data(), sizeof header);
      // The size is not zero, so that readers ask for content instead of taking the file for
      // empty.
      const fuse_attr file{.ino = 1, .size = 9, .mode = S_IFREG | 0600, .nlink = 1, .uid = owner_};
      if (header.opcode == FUSE_INIT) {
        answer(header, fuse_init_out{.major = FUSE_KERNEL_VERSION,
                                     .minor = FUSE_KERNEL_MINOR_VERSION,
                                     .max_write = 4096});
      } else if (header.opcode == FUSE_GETATTR) {
        // The kernel may keep these attributes for 60s without asking again.
        answer(header, fuse_attr_out{.attr_valid = 60, .attr = file});
      } else if (header.opcode == FUSE_OPEN) {
        answer(header, fuse_open_out{.fh = 1});
      } else if (header.opcode == FUSE_FLUSH) {
        // An answer with ENOSYS tells the kernel that flushing is not supported; without an
        // answer, closing the file would wait as well.
        const fuse_out_header unknown{
            .len = sizeof unknown, .error = -ENOSYS, .unique = header.unique};
        EXPECT_GT(::write(device_.get(), &unknown, sizeof unknown), 0);
      }
    }
  }
  template <class T>
  void answer(const fuse_in_header& request, const T& content) const {
    // The length covers header and content, and the number of the request tells the kernel which
    // one is answered.
    fuse_out_header header{
        .len = sizeof header + sizeof content, .error = 0, .unique = request.unique};
    const iovec parts[] = {{&header, sizeof header}, {const_cast<T*>(&content), sizeof content}};
    // Header and content go out in one call, because FUSE takes each write as one complete answer.
    EXPECT_GT(::writev(device_.get(), parts, 2), 0);
  }

  std::string path_;
  std::uint32_t owner_;
  platform::Descriptor device_;
  bool is_mounted_ = false;
  // Declared last and so destroyed first: the thread is stopped and joined while the device is
  // still open.
  std::jthread serving_;
};

ASYNC_TEST_ON_THREADS(PrivilegedCollection, LacksOnlyTheHomeThatDoesNotAnswer) {
  Mac mac;
  const std::string log = mac.games.home + "/Library/Logs/Quorvane/application.log";
  // Creates the file that the mount then covers, as it needs an existing one.
  Mac::write(log, "", mac.games.id);
  const SilentFile silent(log, mac.games.id);
  if (!silent) {
    // GTEST_SKIP contains a plain return, which a coroutine may not have, so it stands in a lambda
    // and the co_return follows.
    [] { GTEST_SKIP() << "this process may not mount a file system"; }();
    co_return;
  }

  // Root asks for all homes, so the silent one and the one that answers are in the same archive.
  auto path = co_await handle_daemon_info_collection({1, {0}}, 7s);
  CO_ASSERT(path);
  Entries entries = entries_of(*path);
  EXPECT_THAT(entries["not-collected.txt"], HasSubstr("the files of games: it took too long\n"));
  EXPECT_THAT(entries, Contains(Key("ipc-daemon.log")));

  // The next one does not wait there too.
  path = co_await handle_daemon_info_collection({1, {0}}, 20s);
  // The thread of the first collection still waits in the home of games and holds its turn there.
  // The second therefore gets the note at once and has nothing that took too long.
  CO_ASSERT(path);
  entries = entries_of(*path);
  EXPECT_THAT(entries, Not(Contains(Key("not-collected.txt"))));
  EXPECT_THAT(entries["home-games.txt"], HasSubstr("still waits"));
}

ASYNC_TEST_ON_THREADS(PrivilegedCollection, GivesEachTheirCapturesAndAdministratorsTheDnsLog) {
  Mac mac;
  const std::string folder = paths::packet_capture_path();
  // The oldest capture, and the only one of daemon.
  Mac::write(folder + "/en0.a.pcap", "packets", mac.daemon.id);
  // An archive takes no more than six captures, and these are newer.
  for (std::string name : {"b", "c", "d", "e", "f", "g"}) {
    // Gives each file a modification time of its own, so that their order by age is certain.
    std::this_thread::sleep_for(15ms);
    Mac::write(folder + "/en0." + name + ".pcap", "packets of others", mac.games.id);
  }
  Mac::write(paths::app_dns_log_path(), "names", 0);
  const Requester collector{2, {mac.daemon.id}};
  for (bool is_for_all : {false, true}) {
    // The same collector asks both times, and only the registered scope differs. Each registration
    // ends with its round of the loop.
    const OnBehalf asker(collector, is_for_all ? Scope::all_users() : Scope::of({mac.daemon.id}));
    auto path = co_await handle_daemon_info_collection(collector, 20s);
    CO_ASSERT(path);
    const Entries entries = entries_of(*path);
    // For daemon alone the captures of games do not count, so its old one is found. For all users
    // the six newer ones take every place.
    EXPECT_EQ(entries.contains("en0.a.pcap"), !is_for_all);
    EXPECT_EQ(entries.contains("en0.b.pcap"), is_for_all);
    // The DNS log goes only to those who may see all users.
    EXPECT_EQ(entries.contains("daemon_dns.log"), is_for_all);
  }

  // Leaves the user out, and so covers all users. The room of 10 bytes is too small for the 17
  // bytes of "packets of others".
  const OnBehalf frugal(collector, {.largest_captures = 10});
  auto path = co_await handle_daemon_info_collection(collector, 20s);
  CO_ASSERT(path);
  Entries entries = entries_of(*path);
  EXPECT_FALSE(entries.contains("en0.b.pcap"));
  // The note takes the capture's name with ".txt" added, in place of the capture.
  EXPECT_THAT(entries["en0.b.pcap.txt"], HasSubstr("too large"));
}

ASYNC_TEST_ON_THREADS(PrivilegedCollection, HidesWhatTestsSendToServers) {
  Mac mac;
  dex::HttpTest test{.request_body = secret::Text("s3cret-body")};
  test.headers.emplace();
  CO_ASSERT(test.headers->headers.append("authorization", "s3cret-header"));
  registration::RegistrationConfig config;
  config.dex_tests = {{.name = secret::Text("test"), .interval = 4711, .data = test}};
  std::string json = record::to_json(config);
  // Makes sure that both secrets are in the file to begin with; otherwise their absence from the
  // archive would prove nothing.
  CO_ASSERT(json.contains("s3cret-body") && json.contains("s3cret-header"));

  for (bool is_damaged : {false, true}) {
    // In the damaged file a string stands where a list belongs, so parsing fails and no redaction
    // by field can take place. The secret must be missing all the same.
    Mac::write(paths::system_reg_config_path(), is_damaged ? R"({"dex_tests": "s3cret"})" : json,
               0);
    auto path = co_await handle_daemon_info_collection({1, {0}}, 8s);
    CO_ASSERT(path);
    // The interval has to survive, to show that the test definition is redacted and not dropped.
    EXPECT_THAT(entries_of(*path)["conf-active.json"],
                AllOf(HasSubstr(is_damaged ? "is damaged" : R"("interval": 4711)"),
                      Not(HasSubstr("s3cret"))));
  }
}

TEST(CrashReports, AreOursHoweverManyOthersThereAre) {
  Mac mac;
  const std::string& system = platform::root();
  // Twelve reports of ours, between 100 and 111 minutes old, of which the newest ten are wanted:
  // ours-0 to ours-9.
  for (int i = 0; i < 12; ++i)
    Mac::crash(system, "ours-" + std::to_string(i) + ".ips", "vayl-dex",
               std::chrono::minutes(100 + i));
  // All of these are newer than ours and are looked at first, without taking any of the ten
  // places.
  for (int i = 0; i < 20; ++i)
    Mac::crash(system, "other-" + std::to_string(i) + ".ips", "Browser", std::chrono::minutes(i));
  Mac::crash(mac.games.home, "app.ips", "Quorvane Vayl", 0min, mac.games.id);
  // Belongs to root although it lies in the home of games, so it must not be read as a file of
  // that user.
  Mac::crash(mac.games.home, "roots.ips", "Quorvane Vayl", 0min);
  // Has the right owner and content, but not the extension of a crash report.
  Mac::crash(mac.games.home, "vayl.txt", "Quorvane Vayl", 0min, mac.games.id);

  users::User games{.sanitized_name = "games", .home_dir = mac.games.home, .uid = {mac.games.id}};
  const Directory ours = crash_reports_of_system();
  EXPECT_EQ(ours.size(), 10u);
  EXPECT_THAT(ours, Not(Contains(Key("ours-10.ips"))));
  // Of the three files in this home only the one with the right owner and extension remains.
  EXPECT_THAT(crash_reports_of(games), testing::ElementsAre(Key("app.ips")));
}

TEST(UserNames, AreUniqueInTheArchive) {
  auto user = [](const char* name, std::uint32_t id) {
    return users::User{.sanitized_name = name, .uid = {id}};
  };
  // Covers a repeated name, an empty one that is repeated too, and the name reserved for the
  // system's folder.
  std::vector<users::User> all = {user("jdoe", 501), user("jdoe", 502), user("", 503),
                                  user("", 504), user("system", 505)};
  handle_duplicate_sanitized_usernames(all);
  std::vector<std::string> names;
  for (const auto& each : all) names.push_back(each.sanitized_name);
  // The first account with a name keeps it, even an empty one, so the second empty name becomes
  // "-504".
  EXPECT_THAT(names, testing::ElementsAre("jdoe", "jdoe-502", "", "-504", "system-505"));
}

}  // namespace
}  // namespace privileged_collection
