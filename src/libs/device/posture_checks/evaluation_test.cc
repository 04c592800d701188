/*
 * Runs posture rules against an imitation of a Mac under a temporary root and compares the results
 * as JSON. The fixture writes the files that the system tools read, and tests then break tools,
 * block probes or sign files to see what is reported. The time limiter and the expansion of
 * variables are also called directly. Much of the suite guards the difference between a
 * measurement that is absent and one that reports a failure.
 */
#include "posture_checks/evaluation.h"

#include <gmock/gmock.h>

#include <atomic>
#include <filesystem>
#include <ranges>
#include <semaphore>
#include <thread>

#include "async/child.h"
#include "async/runtime.h"
#include "async/time.h"
#include "cert_manager/identity.h"
#include "fs/file.h"
#include "platform/code_signature.h"
#include "platform/paths.h"
#include "platform/private_files.h"
#include "platform/temporary_root.h"
#include "posture_checks/file_probes.h"
#include "posture_checks/probe_limit.h"
#include "system_tools/test_installation.h"

namespace posture_checks {
namespace {

using namespace device_posture;
using namespace std::chrono_literals;
using testing::HasSubstr;

struct Mac : testing::Test {
  Mac() {
    system_tools::install_for_test();
    put("/var/db/platform/io_registry/IOPlatformSerialNumber", "C02");
  }
  static void put(const std::string& path, const std::string& content) {
    EXPECT_TRUE(platform::write_private_file(platform::resolve(path), content));
  }
  static std::string read(const std::string& path) {
    return fs::read_to_string_nofollow(platform::resolve(path)).value();
  }
  // Runs in the temporary root, so commands use relative paths. The parentheses make the
  // redirection cover the whole command and not just its last part.
  static void shell(const std::string& command) {
    EXPECT_EQ(std::system(("cd " + platform::root() + " && (" + command + ") 2>/dev/null").c_str()),
              0)
        << command;
  }
  // Each call gets a new runtime with a single thread.
  static Measurement run(async::Task<Measurement> task) {
    return async::Runtime({.threads = 1}).block_on(std::move(task));
  }
  // An empty measurement becomes the word "nothing", so that tests can compare it as text like the
  // others.
  static std::string measure(PostureCheckType kind) {
    auto measurement = run(run_inner({.ty = std::move(kind)}));
    return measurement ? record::to_json(*measurement) : "nothing";
  }

  // Members are built before the constructor's body runs, so the root is in place when that body
  // installs the tools and writes the serial number.
  platform::TemporaryRoot root;
};

TEST_F(Mac, FactsOfTheSystem) {
  EXPECT_EQ(measure(rule::SerialNumber{}), R"({"type":"serial_number","value":"C02"})");
  EXPECT_EQ(measure(rule::DomainJoined{}), R"({"type":"domain_joined","domain":null})");
  EXPECT_EQ(measure(rule::Antivirus{}), "nothing");
  EXPECT_THAT(measure(rule::Firewall{}), HasSubstr("false"));
  // The presence of this file turns the firewall on; it has no content.
  put("/var/db/platform/application_firewall/enabled", "");
  EXPECT_THAT(measure(rule::Firewall{}), HasSubstr("true"));

  put("/System/Library/CoreServices/SystemVersion.plist", "{ProductVersion = \"15.1\";}");
  // The test clock, so that a busy machine does not run into the probe's time limit.
  async::Runtime patient({.test_clock = true});
  EXPECT_EQ(record::to_json(patient.block_on(run_inner({.ty = rule::OsVersion{}})).value()),
            R"({"type":"os_version","os_version":"15.1.0","os_version_extra":""})");
}

TEST_F(Mac, AVolumesNameCannotFakeEncryption) {
  // The fields are separated by tabs: mount point, name, state. The volume /a has a name that
  // looks like a state but is not encrypted. The line for /b ends after the name, so that volume
  // has no state and is left out.
  put("/var/db/platform/volumes",
      "/\tHD\tYes (Unlocked)\n/a\tFileVault: Yes\tNo\n/b\tFileVault: Yes\n");
  EXPECT_EQ(
      measure(rule::DiskEncryption{}),
      R"({"type":"disk_encryption","drives":{"/":{"encrypted":true},"/a":{"encrypted":false}}})");
  // The replacement succeeds but prints no report. That must give no measurement, not one with an
  // empty list of drives.
  shell("ln -sf /bin/echo usr/sbin/system_profiler");
  EXPECT_EQ(measure(rule::DiskEncryption{}), "nothing");
}

// The child lives in this coroutine's frame. Awaiting the check here, instead of returning its
// task, keeps the child until the check is done.
async::Task<Measurement> while_running(std::string program, PostureCheck check) {
  auto child = async::Child::start({.program = program, .arguments = {"600"}});
  EXPECT_TRUE(child);
  co_return co_await run_inner(check);
}

// A value reported in place of a failed measurement would lock out a Mac that complies.
TEST_F(Mac, AMeasurementThatFailsIsNone) {
  const std::pair<std::string, PostureCheckType> cases[] = {
      {"usr/libexec/ApplicationFirewall/socketfilterfw", rule::Firewall{}},
      {"usr/sbin/diskutil", rule::DiskEncryption{}},
      {"usr/sbin/system_profiler", rule::DiskEncryption{}}};
  put("/var/db/platform/volumes", "/\tHD\tYes (Unlocked)\n");
  // Shows that both kinds of rule work before a tool is replaced. The third case has the same kind
  // as the second.
  for (const auto& [tool, kind] : cases | std::views::take(2)) EXPECT_NE(measure(kind), "nothing");
  for (const auto& [tool, kind] : cases) {
    // The replacement hangs for an hour. With exec, the sleep takes over the shell's process, so
    // there is no further process behind the tool.
    shell("rm " + tool + R"(; printf '#!/bin/sh\nexec sleep 3600\n' >)" + tool + "; chmod +x " +
          tool);
    // The test clock spares the test a real wait for the time limit.
    async::Runtime jumping({.test_clock = true});
    EXPECT_FALSE(jumping.block_on(run_inner({.ty = kind}))) << tool;
  }
  // The store cannot be searched now, so the result must be empty and not "not_found". The issuer
  // certificate is a real one, because an unreadable one would be reported as an error of its own.
  put("/var/db/platform/keychain/certificates", "a file where the folder should be");
  shell(
      "openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -keyout ca.key "
      "-out ca.crt -subj /CN=Issuer");
  EXPECT_EQ(measure(rule::ClientCertificate{"id", "mac", read("/ca.crt")}), "nothing");
}

// Abandons the work from outside, before its own limit, as happens when a pass is cancelled.
async::Task<> drop_after(async::Duration time, async::Task<Measurement> work) {
  std::ignore = co_await async::timeout(time, std::move(work));
}

TEST_F(Mac, AVolumeThatHangsIsGivenUpAndAskedAgainWhenItAnswers) {
  // The passes begin anew each time the Mac wakes, and it may sleep again before the limit.
  for (bool is_dropped : {false, true}) {
    // Stands for the server of a share: a probe blocks until it is released. The counter beside it
    // tells how many probes have begun.
    std::counting_semaphore<2> server(0);
    std::atomic<int> asked = 0;
    auto probe = [&]() -> Measurement {
      ++asked;
      server.acquire();
      return measured::File{.path = "/share/x", .exists = true};
    };
    async::Runtime runtime({.threads = 1});
    auto measure_within = [&](async::Duration limit) {
      return measure_in_time("/share/x", probe, limit);
    };
    if (is_dropped) {
      // The task is dropped after 10 ms, before its limit of 50 ms. The sleep that follows lets
      // that deadline pass, so the next attempt meets a probe that is overdue.
      runtime.block_on(drop_after(10ms, measure_within(50ms)));
      std::this_thread::sleep_for(50ms);
    } else {
      EXPECT_FALSE(runtime.block_on(measure_within(10ms)));
    }
    while (asked == 0) std::this_thread::yield();
    EXPECT_FALSE(runtime.block_on(measure_within(100ms)));
    EXPECT_EQ(asked, 1) << "takes no second thread";
    // The path of this rule gives the same key as the blocked probe, so a rule of another kind is
    // refused too.
    EXPECT_EQ(measure(rule::ClientCertificateV2{.locations = {{}, {"/share/x"}}}), "nothing");
    // One release frees the blocked probe, the other lets the next one finish at once.
    server.release(2);
    while (!runtime.block_on(measure_within(1h))) std::this_thread::yield();
    // Attempts made before the first thread ended were refused without calling the probe, so just
    // the successful one adds to the count.
    EXPECT_EQ(asked, 2);
  }
}

TEST_F(Mac, FilesAndApplications) {
  // The app is a copy of sleep, so it can be run. The random bytes make it larger than the 262144
  // bytes that the digest reads at a time, so several reads are needed.
  shell(
      "cp /bin/sleep app && head -c 1000000 /dev/urandom >>app && sha256sum app >sum && ln -s app "
      "link");
  auto digest = '"' + read("/sum").substr(0, 64) + '"';
  EXPECT_EQ(
      measure(rule::File{{"/app"}}),
      R"({"type":"file","path":"/app","exists":true,"thumbprint":null,"sha256":)" + digest + "}");
  // The check for existence follows the link, but the digest is taken without following it and
  // stays null.
  EXPECT_THAT(measure(rule::File{{"/link"}}), HasSubstr(R"(true,"thumbprint":null,"sha256":null)"));
  // A missing file, a folder, and a path with ".." that would otherwise lead to the existing app.
  for (const char* path : {"/missing", "/usr", "/usr/../app"}) {
    EXPECT_THAT(measure(rule::File{{path}}), HasSubstr(R"("exists":false)")) << path;
  }

  auto app = platform::resolve("/app");
  // The expected thumbprint is the SHA-1 of "abc". The digest was taken before signing and is
  // still expected below, so signing must leave the file's content alone.
  ASSERT_TRUE(platform::sign_file(app, "app", "abc"));
  std::string thumbprint = R"("thumbprint":"a9993e364706816aba3e25717850c26c9cd0d89d")";
  rule::Application application{{"/app"}};
  EXPECT_THAT(measure(application), HasSubstr(R"("running":false,)" + thumbprint));
  EXPECT_THAT(record::to_json(run(while_running(app, {.ty = application})).value()),
              HasSubstr(R"("running":true,)" + thumbprint + R"(,"sha256":)" + digest));
}

TEST(Paths, VariablesAreExpanded) {
  setenv("POSTURE_HOME", "/var/root", 1);
  EXPECT_EQ(expand_environment_variables("$POSTURE_HOME/a${POSTURE_HOME}b/$POSTURE_HOME"),
            "/var/root/a/var/rootb//var/root");
  // What cannot be replaced stays as written: names that are not set, a dollar sign without a
  // name, and a brace that is never closed.
  EXPECT_EQ(expand_environment_variables("/$UNSET_/${UNSET_}/$/${x"), "/$UNSET_/${UNSET_}/$/${x");
}

TEST_F(Mac, ClientCertificates) {
  auto [key, request] = cert_manager::generate_key_and_csr("mac-C02").value();
  put("/request", request);
  put("/extensions",
      "extendedKeyUsage=clientAuth\nsubjectAltName=DNS:host-1,IP:10.0.0.1,RID:1.2.3\n");
  // Both issuers have the same subject, so only the signature tells them apart. The old
  // certificate comes from the same request but ended a day ago and has no extensions.
  shell(
      "for ca in ca other; do openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes "
      "-keyout $ca.key -out $ca.crt -subj /CN=Issuer; done && "
      "sign='openssl x509 -req -in request -CA ca.crt -CAkey ca.key' && "
      "$sign -extfile extensions -out good.crt && $sign -days -1 -out old.crt");
  // This rule is met in full, and each case below changes one part of it. The name expands to
  // MAC-C02 and matches mac-C02, as case is ignored.
  const rule::ClientCertificateV2 met{.cn = "MAC-${serial_number}",
                                      .certificate = read("/ca.crt"),
                                      .extended_key_usage = {{ExtendedKeyUsage::ClientAuth}},
                                      .locations = {{TrustStore::User}, {"/old.crt", "/good.crt"}}};
  auto expect = [&](const char* error, auto change) {
    // A fresh copy for each case keeps the changes from adding up.
    auto wanted = met;
    change(wanted);
    EXPECT_THAT(measure(wanted), HasSubstr(error));
  };
  const char* found = R"("exists":true,"error":null)";
  // The names cover trimming and case, an address, and a registered ID. The "x" before each one
  // shows that a single match is enough.
  for (std::string name : {" Host-1 ", "10.0.0.1", "1.2.3"}) {
    expect(found,
           [&](auto& wanted) { wanted.subject_alternative_names = {{std::string("x"), name}}; });
  }
  expect("san_mismatch",
         [](auto& wanted) { wanted.subject_alternative_names.emplace(1, "::ffff:10.0.0.1"); });
  expect("extended_key_usage_mismatch", [](auto& wanted) {
    wanted.extended_key_usage->push_back(ExtendedKeyUsage::EmailProtection);
  });
  // Leaves the old certificate alone. It also lacks the key usage, yet the expiry is what must be
  // reported.
  expect("expired", [](auto& wanted) { wanted.locations.paths.pop_back(); });
  // The files hold certificates without private keys, so none of them qualifies.
  expect("not_found", [](auto& wanted) { wanted.check_private_key = true; });
  expect("not_found", [](auto& wanted) { wanted.certificate = read("/other.crt"); });
  expect("invalid_issuer_certificate", [](auto& wanted) { wanted.certificate = "text"; });

  // The older rule searches no files, so the certificate is found only after it has been stored
  // together with its key.
  rule::ClientCertificate in_keychain{"id", "mac-C02", met.certificate};
  EXPECT_THAT(measure(in_keychain), HasSubstr("not_found"));
  ASSERT_TRUE(cert_manager::store_identity(key, read("/good.crt")));
  EXPECT_THAT(measure(in_keychain), HasSubstr(found));
}

}  // namespace
}  // namespace posture_checks
