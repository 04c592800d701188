// The daemon as a process, in a root, a network and a mount namespace of its own.

#include <gmock/gmock.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <fstream>

#include "async/child.h"
#include "async/select.h"
#include "async/testing.h"
#include "daemon_status/daemon_status.h"
#include "fs/directory.h"
#include "fs/file.h"
#include "fs/limit.h"
#include "ipc_socket/ipc_socket.h"
#include "paths/paths.h"
#include "platform/paths.h"
#include "platform/processes.h"
#include "platform/temporary_network.h"
#include "platform/temporary_root.h"
#include "settings/global_configuration.h"
#include "vayl_ipc/client.h"

namespace vayl_svc {
namespace {

using namespace std::chrono_literals;
using async::Child;
using async::Task;
using testing::HasSubstr;
using vayl_ipc::AsyncIpcClient;
namespace request = vayl_ipc::request;

// Each test gets a fresh root and network, because the framework makes a new fixture object for
// each. Without the rights to make a network the tests are skipped, not failed.
class Service : public testing::Test {
 protected:
  void SetUp() override {
    if (!network_) GTEST_SKIP() << "needs root's rights, to make a network";
  }
  // On this thread, whose network the daemon inherits.
  static void run(Task<> story) { async::Runtime({.threads = 2}).block_on(std::move(story)); }

 private:
  platform::TemporaryRoot root_;
  platform::TemporaryNetwork network_;
};

Child start_daemon() {
  // This test stands in src/apps/vayl_svc of the build folder, the program at its top.
  std::filesystem::path test = platform::executable_path(getpid())->value();
  // Without a fork option, unshare becomes the daemon by exec, so the child's process number is
  // the daemon's own and signals and memory readings reach the right process. The small quarantine
  // keeps freed memory from swelling those readings.
  return Child::start(
             {.program = "/usr/bin/unshare",
              .arguments = {"--mount", test.parent_path() / "../../../vayl-svc"},
              .environment = {"PLATFORM_ROOT=" + platform::root(), "PATH=/usr/sbin:/usr/bin",
                              "ASAN_OPTIONS=quarantine_size_mb=8"},
              .error = Child::Stream::pipe})
      .value();
}

// Returns only once a request has been answered, since a connection alone does not show that the
// actors run. It tries without end, so a caller whose daemon may fail has to race it against the
// daemon's end.
Task<AsyncIpcClient> connect() {
  for (;; co_await async::sleep(20ms)) {
    auto client = co_await AsyncIpcClient::connect();
    if (client && co_await client->send(request::GetDaemonStatus{})) co_return std::move(*client);
  }
}

Task<> ends_in_order_and_keeps_its_settings() {
  for (int signal : {SIGTERM, SIGKILL, SIGINT}) {  // the third finds a stale socket
    auto daemon = start_daemon();
    auto client = co_await connect();
    auto settings = (co_await client.send(request::GetAppSettings{})).value();
    // Each round checks what the round before has saved. The first, with SIGTERM, finds another
    // mode and sets this one; the second finds it after an orderly end, and the third after a
    // kill.
    EXPECT_EQ(settings->operation_mode == settings::OperationMode::DnsOverTls, signal != SIGTERM);
    EXPECT_TRUE(co_await client.send(request::SetMode{vayl_ipc::OperationMode::DnsOverTls}));

    ::kill(daemon.process(), signal);
    // Reads until the daemon closes its end of the pipe, before waiting for it, so that a full
    // pipe cannot hold it up.
    auto errors = co_await daemon.error.read_to_end(1 << 20);
    EXPECT_EQ((co_await daemon.wait())->success(), signal != SIGKILL) << errors.value_or("");
  }
  auto log = fs::read_to_string_nofollow(paths::app_log_path()).value();
  EXPECT_THAT(log, HasSubstr("SIGTERM received"));
  EXPECT_THAT(log, HasSubstr("User Settings Changed: "));
  EXPECT_THAT(log, testing::EndsWith("Service stopped\n"));
}
TEST_F(Service, EndsInOrderAndKeepsItsSettings) { run(ends_in_order_and_keeps_its_settings()); }

Task<> leaves_one_that_runs_alone() {
  auto first = start_daemon();
  co_await connect();
  // Written only after the first daemon answers, since that one deletes such files during its own
  // start. The second must fail at the lock before it gets that far, so the file is still there
  // below.
  std::ofstream(*fs::create_dir_all_safe(paths::vayl_diag_partials_dir()) + "/1.zip") << "in use";

  auto second = start_daemon();
  EXPECT_THAT((co_await second.error.read_to_end(10000)).value(),
              HasSubstr("another daemon is running"));
  EXPECT_EQ((co_await second.wait())->code(), 1);
  EXPECT_EQ(fs::read_dir(paths::vayl_diag_partials_dir())->size(), 1u);
  EXPECT_TRUE(co_await AsyncIpcClient::connect());
}
TEST_F(Service, LeavesOneThatRunsAlone) { run(leaves_one_that_runs_alone()); }

Task<> replaces_a_damaged_database() {
  CO_ASSERT(paths::create_data_dir());
  const std::string damage(8192, 'x');
  std::ofstream(paths::vayl_db_path()) << damage;

  auto daemon = start_daemon();
  std::optional<AsyncIpcClient> client;
  // If the daemon ends first, the client stays empty and the assertion below fails, where
  // connect() alone would try forever.
  co_await async::select(
      async::on(connect(), [&](AsyncIpcClient connected) { client.emplace(std::move(connected)); }),
      async::on(daemon.wait(), [](auto) {}));
  CO_ASSERT(client);
  EXPECT_TRUE(co_await client->send(request::SetMode{vayl_ipc::OperationMode::DnsOverTls}));

  ::kill(daemon.process(), SIGTERM);
  EXPECT_TRUE((co_await daemon.wait())->success());
  EXPECT_THAT(fs::read_to_string_nofollow(paths::app_log_path()).value(),
              HasSubstr("Beginning a new database"));
  EXPECT_EQ(fs::read_to_string_nofollow(paths::vayl_db_path() + ".damaged").value(), damage);
}
TEST_F(Service, ReplacesADamagedDatabase) { run(replaces_a_damaged_database()); }

std::size_t resident_bytes(int process) {
  std::size_t all = 0, resident = 0;
  // The second field counts resident pages: 25600 pages of 4096 bytes are 100 MiB. The result is 0
  // if the file cannot be opened.
  std::ifstream("/proc/" + std::to_string(process) + "/statm") >> all >> resident;
  return resident * static_cast<std::size_t>(::getpagesize());
}

Task<> serves_beside_a_thousand_idle_clients() {
  auto daemon = start_daemon();
  co_await connect();
  auto before = resident_bytes(daemon.process());

  auto limit = fs::OpenFdLimit::current().value();
  // For this process, which holds a thousand sockets. It comes after the daemon's start, so that
  // the daemon does not inherit it and has to raise its own limit.
  CO_ASSERT((fs::OpenFdLimit{limit.hard, limit.hard}.enforce()));
  std::vector<async::UnixStream> idle;
  // The 500 clients with an odd number send nine bytes and then stall; the other 500 send nothing.
  // All stay open until the end.
  for (int i = 0; i < 1000; ++i) {
    idle.push_back((co_await ipc_socket::ipc_connect()).value());
    // Every other one begins a request of the largest size.
    if (i % 2)
      EXPECT_TRUE(co_await idle.back().write_all(std::string_view("\0\xd0\7\0\0\0\0\0{", 9)));
  }
  auto client = co_await connect();
  EXPECT_TRUE(co_await client.send(request::SetAlwaysOn{true}));
  // With the sanitizers. A full buffer for each would be 500 MB.
  EXPECT_LT(resident_bytes(daemon.process()), before + (100 << 20));
}
TEST_F(Service, ServesBesideAThousandIdleClients) { run(serves_beside_a_thousand_idle_clients()); }

// For the daemon, who connects inside is that user.
class AsUser {
 public:
  // Only the effective user changes, so the destructor can go back to root. The C library applies
  // it to all threads, so it also holds when the coroutine resumes on another one.
  explicit AsUser(unsigned user) { EXPECT_EQ(::seteuid(user), 0); }
  ~AsUser() { EXPECT_EQ(::seteuid(0), 0); }
};

// The length goes first, as eight bytes in the machine's own order: "{}" becomes ten bytes.
std::string frame_of(std::string_view text) {
  const std::uint64_t length = text.size();
  return std::string(reinterpret_cast<const char*>(&length), 8).append(text);
}

Task<> survives_an_ordinary_user_who_means_harm() {
  constexpr unsigned hostile = 65534, honest = 65533;
  auto daemon = start_daemon();
  co_await connect();
  auto before = resident_bytes(daemon.process());

  // More clients than one user may have. All ask for long answers and read none.
  std::string questions;
  for (int i = 0; i < 100; ++i)
    questions += frame_of(record::to_json(
        vayl_ipc::IpcRequestWrapper{uuid::Uuid::random(), request::GetSettingsAndSources{}}));
  std::vector<async::UnixStream> clients;
  for (int i = 0; i < 500; ++i) {
    AsUser user(hostile);
    clients.push_back((co_await ipc_socket::ipc_connect()).value());
  }
  // The daemon may stop reading from a client that takes no answers, and the write would then
  // never end. The time limit gives up on it and goes on.
  for (auto& client : clients)
    std::ignore = co_await async::timeout(1ms, client.write_all(questions));
  // One of them would like to fill the log.
  const std::string noise =
      R"({"id":"00000000-0000-0000-0000-000000000000","request":")" + std::string(500'000, 'x');
  // Each round gives up one connection and lets the daemon notice before it opens the next, so the
  // number stays at 500. The rounds offer 50 MB of text in all, against the 2 MiB that the log may
  // reach.
  for (int i = 0; i < 100; ++i) {
    clients.pop_back();
    co_await async::sleep(10ms);
    AsUser user(hostile);
    clients.push_back((co_await ipc_socket::ipc_connect()).value());
    std::ignore = co_await async::timeout(10ms, clients.back().write_all(frame_of(noise + "\"}")));
  }

  {
    // The other user's connections are still open here, so this shows that their number does not
    // shut out anybody else.
    AsUser user(honest);
    auto client = co_await connect();
    EXPECT_TRUE(co_await client.send(request::SetAlwaysOn{true}));
  }
  EXPECT_LT(resident_bytes(daemon.process()), before + (150 << 20));
  EXPECT_LT(std::filesystem::file_size(paths::app_log_path()), 2u << 20);
}
TEST_F(Service, SurvivesAnOrdinaryUserWhoMeansHarm) {
  run(survives_an_ordinary_user_who_means_harm());
}

}  // namespace
}  // namespace vayl_svc
