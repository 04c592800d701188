/*
 * Tests the updater from two sides: the command line and log tests start the built program and
 * check its output, exit status and files, while the others call its functions directly. Tests
 * that touch files first make a temporary root or use the test network, so that the paths they
 * resolve afterwards are not those of the machine itself.
 */
#include <gmock/gmock.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "async/testing.h"
#include "child_process/command.h"
#include "fs/file.h"
#include "fs/lock.h"
#include "network_info/dns_setup.h"
#include "paths/paths.h"
#include "platform/paths.h"
#include "platform/temporary_root.h"
#include "test_network/test_network.h"
#include "text/base64.h"
#include "text/hex.h"
#include "vayl_updater/downgrade_teardown.h"
#include "vayl_updater/installation.h"
#include "vayl_updater/network_restoration.h"
#include "vayl_updater/package_signature.h"
#include "vayl_updater/uninstall_teardown.h"
#include "vpn_lifecycle/operation_lock.h"

namespace vayl_updater {
namespace {

using testing::HasSubstr;
using testing::StartsWith;
using namespace std::string_literals;

// The time limit turns a program that hangs into a failed test instead of one that never ends.
async::Task<child_process::CommandResult> run(std::vector<std::string> words) {
  return child_process::run_command_with_timeout(
      child_process::CommandLine({.program = PROGRAM, .arguments = std::move(words)}),
      std::chrono::seconds(60));
}

ASYNC_TEST_ON_THREADS(CommandLine, KnowsTheVersionAndTheUninstall) {
  platform::TemporaryRoot root;
  EXPECT_EQ((co_await run({"--uninstall-teardown", "-V"})).output, "vayl-updater 2026.9.3927.0\n");
  auto rejected = co_await run({"--uninstall-teardown", "now"});
  EXPECT_EQ(rejected.status.code(), 1);
  EXPECT_EQ(rejected.error, "vayl-updater uninstall teardown arguments rejected\n");
  // Neither call may get as far as the removal lock, which lies in this folder.
  EXPECT_FALSE(std::filesystem::exists(paths::app_data_path()));
}

// The service ends at once where there is no database that the daemon has made.
ASYNC_TEST_ON_THREADS(Log, IsCutBackOnlyWhenItIsTooLarge) {
  platform::TemporaryRoot root;
  std::filesystem::create_directories(paths::app_data_path());
  const std::string log = paths::updater_log_path();
  // The limit is 10 * 1024 * 1024 = 10,485,760 bytes: a file of just that size keeps the zero
  // bytes at its start, and one byte more makes it begin with the notice.
  for (const auto& [size, first_line] :
       {std::pair(10'485'760, std::string(100, '\0')),
        std::pair(10'485'761, "[log truncated due to size limit]\n"s)}) {
    std::ofstream(log, std::ios::trunc).close();
    std::filesystem::resize_file(log, size);
    EXPECT_EQ((co_await run({})).status.code(), 1);
    const auto bytes = fs::read_nofollow(log).value();
    const std::string text(bytes.begin(), bytes.end());
    EXPECT_THAT(text, StartsWith(first_line));
    EXPECT_THAT(text, HasSubstr("Service failed during initialization"));
  }

  std::filesystem::remove(log);
  // /dev/null itself can be written to, so the error shows that a link in the place of the log is
  // refused.
  std::filesystem::create_symlink("/dev/null", log);
  EXPECT_THAT((co_await run({})).error,
              StartsWith("vayl-updater logging initialization failed: failed to initialize "
                         "logging: failed to open log file "));
}

TEST(Downgrade, NeedsATeardownOnlyBeforeTheFirstVersionWithAnExtension) {
  // The parts count as numbers: 2026.8 and 2025 lie before 2026.9, while 2026.10 lies after it,
  // though as text it would sort before. A version with a suffix, or an empty one, needs no
  // teardown here either.
  for (const char* version : {"2026.8.1234.0", "2025"}) EXPECT_TRUE(needs_teardown(version));
  for (const char* version :
       {"2026.9", "2026.9.0", "2026.9.3927.0", "2026.10", "2026.9-beta", ""}) {
    EXPECT_FALSE(needs_teardown(version)) << version;
  }
}

// The app that the daemon has started may hang, and the daemon too.
ASYNC_TEST(Teardown, GoesOnWithoutTheLockOfAnotherOperation) {
  platform::TemporaryRoot root;
  const std::string console = platform::resolve("/dev/console");
  std::filesystem::create_directories(platform::resolve("/dev"));
  std::ofstream(console).close();
  // The owner of the console is the user who is logged in. When run as root, the test would
  // otherwise leave the file to root, and the branch that takes the lock would be skipped.
  if (::geteuid() == 0) EXPECT_EQ(::chown(console.c_str(), 65534, 65534), 0);
  const auto held = co_await vpn_lifecycle::acquire_vpn_operation_lock();
  CO_ASSERT(held);
  supervision::ShutdownHandle shutdown;
  // The lock is held through this whole call, so the teardown cannot get it and has to go on after
  // its warning.
  const auto session = co_await run_entitled_teardown(TeardownMode::uninstall, &shutdown);
  CO_ASSERT(session);
  EXPECT_EQ(session->outcome, UninstallTeardownOutcome::ExplicitFailure);  // there is no app
}

ASYNC_TEST(Teardown, IsLeftToTheRemovalThatHasBegun) {
  platform::TemporaryRoot root;
  const auto first = fs::try_lock_exclusive(paths::app_data_path() + "/removal.lock");
  EXPECT_TRUE(first);
  supervision::ShutdownHandle shutdown;
  EXPECT_EQ(co_await run_uninstall_teardown(&shutdown), UninstallTeardownOutcome::Indeterminate);
}

// An installer that was killed between the package's scripts leaves this folder.
ASYNC_TEST(Decision, IsNotAwaitedWhereNobodyDecides) {
  platform::TemporaryRoot root;
  std::filesystem::create_directories(paths::app_data_path() + "/installation");
  const auto began = async::now();
  // Nothing here decides or removes the folder, so the wait has to end by itself.
  co_await wait_for_decision();
  EXPECT_LT(async::now() - began, std::chrono::seconds(20));
}

// The daemon was killed while the disk was full, which had no room for a backup.
NETWORK_TEST(Restoration, ReplacesTheDaemonsResolversAlsoWithoutABackup) {
  CO_ASSERT(network_info::set_dns({"en0"}, network_info::advertised_dns_targets, {}));
  // Shows that the daemon's resolvers are in place, without which the last check could pass with
  // nothing restored.
  EXPECT_THAT(mac->read("/etc/resolv.conf"), HasSubstr("nameserver 127.0.2.2"));
  // A single call of the callback fails the test, even if the result is true.
  EXPECT_TRUE(restore_network([](auto step, const auto&) { ADD_FAILURE() << step; }));
  EXPECT_EQ(mac->read("/etc/resolv.conf"), test_network::dhcp_resolvers);
  co_return;
}

std::string from_hex(std::string_view digits) { return text::to_base64(*text::from_hex(digits)); }

// RFC 8032, section 7.1, the third test.
TEST(PackageSignature, IsThatOfTheWholeFile) {
  platform::TemporaryRoot root;
  const std::string key =
      from_hex("fc51cd8e6218a1a38da47ed00230f0580816ed13ba3303ac5deb911548908025");
  const std::string signature = from_hex(
      "6291d657deec24024827e69c3abe01a30ce548a284743a445e3680d7db5ac3ac"
      "18ff9b538d16f290ae67f760984dc6594a7c15e9716ed28dc027beceea1ec40a");
  const std::string package = platform::resolve("/package");
  // Writes the package anew for each case and returns the text of the error, or an empty string
  // for a valid signature.
  auto verify = [&](const std::string& content, const std::string& its_signature,
                    const std::string& its_key) {
    std::ofstream(package, std::ios::trunc) << content;
    auto verified = verify_signature(package, its_signature, its_key);
    return verified ? "" : verified.error().to_text();
  };
  EXPECT_EQ(verify("\xaf\x82", signature, key), "");
  // One changed bit, 0x82 to 0x83, has to fail in the verification itself, and so does an empty
  // file.
  EXPECT_EQ(verify("\xaf\x83", signature, key), "Ed25519 signature verification failed");
  EXPECT_EQ(verify("", signature, key), "Ed25519 signature verification failed");
  // The key serves as a signature that is too short: it is valid base64 of 32 bytes, so the length
  // is what gets it rejected.
  EXPECT_EQ(verify("\xaf\x82", key, key), "signature must be 64 bytes, got 32");
  EXPECT_EQ(verify("\xaf\x82", signature, from_hex("00")), "public key must be 32 bytes, got 1");
  EXPECT_THAT(verify("\xaf\x82", signature, "?"), StartsWith("invalid base64 public key: "));
}

}  // namespace
}  // namespace vayl_updater
