/*
 * Checks DnsSettings and the lock file directly, without the manager or the enforcer. configure()
 * gives two services their own servers, all_settings() joins the three files concerned into one
 * text, and tests compare that text before and after a DnsSettings has lived. The destructor does
 * the restoring, so the inner blocks and reset() decide when that happens. killed_after() adds the
 * harshest case, a process that ends between two changes of files.
 */
#include "system_dns/dns_settings.h"

#include <gmock/gmock.h>
#include <signal.h>
#include <sys/ptrace.h>
#include <sys/syscall.h>
#include <sys/wait.h>

#include "async/testing.h"
#include "network_info/collect.h"
#include "system_dns/lock_file.h"
#include "test_network/test_network.h"

namespace system_dns {
namespace {

using network_info::collect;
using test_network::Mac;
using testing::HasSubstr;

const std::string lock_file = "/Library/Application Support/Quorvane/.vayl_dns.lock";
const std::vector<std::string> domains = {"corp.example"};

std::string setup_file(const std::string& service) {
  return "/var/db/platform/config_store/Setup.Network.Service." + service + ".DNS";
}

// Two services, with servers of the user's own.
void configure(Mac* mac) {
  mac->add_uplink("en1", 8);
  mac->write(setup_file("en0"), "SearchDomains[] lab.example\nServerAddresses[] 192.0.2.9\n");
  mac->write(setup_file("en1"), "ServerAddresses[] 192.0.2.10 2001:db8::10\n");
  network_info::backup_dns({"en0"}, {})->apply().value();  // has the resolver follow
}

std::string all_settings(Mac* mac) {
  return mac->read(setup_file("en0")) + mac->read(setup_file("en1")) +
         mac->read("/etc/resolv.conf");
}

NETWORK_TEST(DnsSettings, AreInForceWhileTheyLive) {
  configure(mac);
  std::string before = all_settings(mac);
  {
    auto settings = DnsSettings::create(*collect(), domains);
    EXPECT_THAT(mac->read("/etc/resolv.conf"),
                HasSubstr("search corp.example lab.example home.example\nnameserver 127.0.2.2\n"));
    EXPECT_EQ(mac->read(lock_file),
              R"({"name_servers":{"en0":["192.0.2.9"],"en1":["192.0.2.10","2001:db8::10"]},)"
              R"("search_domains":{"en0":["lab.example"],"en1":[]}})");
  }
  EXPECT_EQ(all_settings(mac), before);
  EXPECT_FALSE(dns_lock_file_exists());
  // With no co_await in the body, this is what makes it a coroutine.
  co_return;
}

NETWORK_TEST(DnsSettings, AChangeOfOneServiceCostsTheOthersNothing) {
  configure(mac);
  std::string of_en0 = mac->read(setup_file("en0"));
  {
    auto settings = DnsSettings::create(*collect(), domains);
    mac->write(setup_file("en1"), "ServerAddresses[] 127.0.2.2 192.0.2.11\n");
    auto updated = std::move(*settings).update(*collect(), domains);
    EXPECT_FALSE(collect()->should_reapply(network_info::advertised_dns_targets));
  }
  EXPECT_EQ(mac->read(setup_file("en0")), of_en0);
  EXPECT_EQ(mac->read(setup_file("en1")), "ServerAddresses[] 192.0.2.11\n");
  co_return;
}

NETWORK_TEST(DnsSettings, AFailureHalfWayLosesNothing) {
  configure(mac);
  std::string before = all_settings(mac);
  std::string en1 = mac->path(setup_file("en1"));
  auto info = collect();
  {
    auto settings = DnsSettings::create(*info, domains);
    // A folder in the place of en1's file makes the restore of en1 fail while en0's succeeds, so
    // the lock file has to stay for another try.
    mac->run("mv " + en1 + " " + en1 + ".aside; mkdir " + en1);
  }
  EXPECT_TRUE(dns_lock_file_exists());
  EXPECT_FALSE(DnsSettings::create(*info, domains));
  EXPECT_THAT(mac->read("/etc/resolv.conf"), HasSubstr("nameserver 192.0.2.9"));
  restore_dns_after_crash();
  EXPECT_TRUE(dns_lock_file_exists());

  mac->run("rmdir " + en1 + "; mv " + en1 + ".aside " + en1);
  // The temporary is destroyed at the end of this statement, which restores the settings at once.
  EXPECT_TRUE(DnsSettings::create(*info, domains));
  EXPECT_EQ(all_settings(mac), before);
  co_return;
}

NETWORK_TEST(DnsSettings, PutAFolderAsideThatStandsInTheLockFilesPlace) {
  configure(mac);
  mac->run("mkdir -p '" + mac->path(lock_file) + "/occupied'");
  auto settings = DnsSettings::create(*collect(), domains);
  EXPECT_TRUE(dns_lock_file_exists());
  co_return;
}

NETWORK_TEST(DnsSettings, ALateRestoreLeavesTheNextOnesBackup) {
  configure(mac);
  std::string before = all_settings(mac);
  auto slow = DnsSettings::create(*collect(), domains);
  auto next = std::optional(DnsSettings::create(*collect(), domains));
  {
    // Moves the settings out so that they end at the closing brace, while `next` is still in
    // force.
    auto ended = *std::move(slow);
  }
  EXPECT_TRUE(dns_lock_file_exists());
  next.reset();
  EXPECT_FALSE(dns_lock_file_exists());
  EXPECT_EQ(all_settings(mac), before);
  co_return;
}

// Runs `work` in a child that is killed before its next change of a file after `changes` of them.
// False when it got to its end.
bool killed_after(int changes, const std::function<void()>& work) {
  pid_t child = fork();
  if (child == 0) {
    ptrace(PTRACE_TRACEME, 0, nullptr, nullptr);
    raise(SIGSTOP);
    work();
    // Leaves without exit handlers and without returning into the test, so the child does not tear
    // down what the parent still uses.
    _exit(0);
  }
  int status = 0;
  waitpid(child, &status, 0);
  ptrace(PTRACE_SETOPTIONS, child, nullptr, PTRACE_O_TRACESYSGOOD);
  while (true) {
    ptrace(PTRACE_SYSCALL, child, nullptr, nullptr);
    waitpid(child, &status, 0);
    if (!WIFSTOPPED(status)) return false;
    __ptrace_syscall_info call{};
    ptrace(PTRACE_GET_SYSCALL_INFO, child, sizeof call, &call);
    // A call stops twice, at entry and at exit; without this it would be counted double.
    if (call.op != PTRACE_SYSCALL_INFO_ENTRY) continue;
    for (unsigned long changing : {SYS_rename, SYS_renameat, SYS_renameat2, SYS_unlink,
                                   SYS_unlinkat, SYS_pwrite64, SYS_ftruncate}) {
      // The count goes down only for a listed call, because || skips the decrement for the others.
      if (call.entry.nr != changing || changes-- != 0) continue;
      kill(child, SIGKILL);
      waitpid(child, &status, 0);
      return true;
    }
  }
}

TEST(DnsSettings, AreRestoredExactlyWheneverTheProcessIsKilled) {
  Mac mac;
  if (!mac) GTEST_SKIP() << "needs root's rights to make networks";
  configure(&mac);
  std::string before = all_settings(&mac);
  auto both = collect().value(), one = both;
  one.v4_ifaces.resize(1);
  one.v6_ifaces.resize(1);
  auto life = [&] {
    auto created = DnsSettings::create(one, domains);
    auto widened = std::move(*created).update(both, domains);
    auto again = std::move(*widened).update(both, domains);
    auto narrowed = std::move(*again).update(one, domains);
  };
  int changes = 0;
  for (; killed_after(changes, life); ++changes) {
    // For example, changes = 9 kills the life after nine changes and this recovery after two; the
    // full recovery below must still arrive at the same text.
    killed_after(changes % 7, restore_dns_after_crash);  // the next start may not last either
    restore_dns_after_crash();
    ASSERT_EQ(all_settings(&mac), before) << "killed after " << changes << " changes";
    ASSERT_FALSE(dns_lock_file_exists());
  }
  // Guards against a loop that proves nothing because the child ended early.
  EXPECT_GT(changes, 20);
}

NETWORK_TEST(LockFile, CountsOnlyWhenItIsRootsAndWellFormed) {
  std::string path = "'" + mac->path(lock_file) + "'";
  auto outcome_after = [&](std::string command) {
    mac->run("rm -f " + path);
    mac->write(lock_file, R"({"name_servers":{"en0":["192.0.2.66"]},"search_domains":{}})");
    mac->run("chmod 644 " + path + "; " + command + " " + path);
    auto backup = read_backup();
    return backup ? "read" : backup.error().to_text();
  };
  EXPECT_EQ(outcome_after("chmod 600"), "read");
  // read_backup() masks the mode with 033: 664 leaves 020 and 645 leaves 001, while 600 and 644
  // leave 0. `chown 1` keeps the mode and fails on the owner.
  for (auto tampering : {"chmod 664", "chmod 645", "chown 1"}) {
    EXPECT_EQ(outcome_after(tampering), ".vayl_dns.lock permissions were tampered with");
  }
  EXPECT_EQ(outcome_after("truncate -s 3"),
            R"(Failed to restore from .vayl_dns.lock (invalid formatting). Actual contents: {"n)");
  restore_dns_after_crash();
  EXPECT_TRUE(dns_lock_file_exists());
  mac->run("ln -sf " + mac->path("/etc/resolv.conf") + " " + path);
  EXPECT_FALSE(dns_lock_file_exists());
  co_return;
}

}  // namespace
}  // namespace system_dns
