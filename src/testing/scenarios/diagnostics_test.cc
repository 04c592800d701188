// What support staff learn of a Mac, and what nobody may learn.

#include <fcntl.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>

#include "paths/paths.h"
#include "platform/paths.h"
#include "registration/secrets.h"
#include "scenarios/protected.h"
#include "vayl_storage/secret_data.h"

namespace scenarios {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

std::vector<std::filesystem::path> files_below(const std::string& folder) {
  std::vector<std::filesystem::path> files;
  std::error_code missing;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(folder, missing))
    if (is_regular_file(entry.symlink_status())) files.push_back(entry.path());
  return files;
}

std::string content(const std::filesystem::path& path) {
  std::ifstream file(path);
  return std::string(std::istreambuf_iterator(file), {});
}

// ---- A user who means harm ----

// Sends a hundred requests for the archive on four connections, and prints the answers. Then it
// prints the last archive as a Python dictionary, and leaves when its input ends.
constexpr const char* hundred_requests = R"(
import json, os, re, socket, struct, sys, uuid, zipfile
clients = []
for _ in range(4):
  client = socket.socket(socket.AF_UNIX)
  client.connect(sys.argv[1])
  clients.append(client)
  for _ in range(25):
    request = json.dumps({"id": str(uuid.uuid4()), "request": "dump_privileged_information"}).encode()
    client.sendall(struct.pack("<Q", len(request)) + request)
def read(client, size):
  data = b""
  while len(data) < size: data += client.recv(size - len(data))
  return data
paths = []
for client in clients:
  answers = 0
  while answers < 25:
    answer = read(client, struct.unpack("<Q", read(client, 8))[0]).decode()
    if "file_written" not in answer.lower(): continue
    answers += 1
    print(answer)
    paths += re.findall(r'/[^"]*\.zip', answer)
root = os.environ["PLATFORM_ROOT"]
with zipfile.ZipFile(root + paths[-1]) as archive:
  print({name: archive.read(name)[:200] for name in archive.namelist()})
print("done", flush=True)
sys.stdin.read()
)";

using Diagnostics = Product;

TEST_F(Diagnostics, HasNothingForAUserWhoAsksAHundredTimes) {
  const std::string logs = platform::resolve("/nonexistent/Library/Logs/Quorvane");
  std::filesystem::create_directories(logs);
  const std::string secret = platform::resolve("/secret");
  std::ofstream(secret) << "roots own";
  std::filesystem::create_symlink(secret, logs + "/ipc.log");
  ASSERT_EQ(::mkfifo((logs + "/launcher.log").c_str(), 0666), 0);
  std::ofstream(logs + "/application.log") << "";
  std::filesystem::resize_file(logs + "/application.log", 100'000'000'000);
  mac.run({"chown", "-R", "nobody", logs});
  start();

  int input[2];
  ASSERT_EQ(::pipe2(input, O_CLOEXEC), 0);
  auto user = mac.start({"--nobody", "/usr/bin/python3", "-c", hundred_requests,
                         platform::resolve("/tmp/vayl_service")},
                        input[0]);
  bed::wait_until("the archive",
                  [&] { return user.output().ends_with("done\n") || !user.running(); });
  const std::string output = user.output();
  EXPECT_THAT(output, AllOf(HasSubstr("A collection of this user is already running"),
                            HasSubstr("Too many levels of symbolic links"),
                            HasSubstr("it is no regular file"),
                            HasSubstr("bytes of this file are left out"), HasSubstr("'vayl.db'")));
  EXPECT_THAT(output, Not(HasSubstr("roots own")));
  EXPECT_LE(files_below(paths::vayl_diag_partials_dir()).size(), 1u);

  ::close(input[0]);
  ::close(input[1]);
  EXPECT_EQ(user.wait().status, 0);
  bed::wait_until("the archive to go",
                  [] { return files_below(paths::vayl_diag_partials_dir()).empty(); });
  EXPECT_EQ(mac.run_cli_as_nobody({"status"}).status, 0);
}

// ---- Extra logging ----

TEST_F(Diagnostics, KeepsItsSecretsWhileItLogsAllThatItCan) {
  enrol_unattended();
  auto keyring = vayl_storage::get_from_keyring({}, vayl_storage::system_account).value();
  auto stored = record::from_json<registration::RegistrationSecrets>(keyring.reveal()).value();
  const std::vector<std::string> secrets = {
      std::string(stored.secret_key.reveal()),
      std::string(stored.api_token.bearer_token().reveal().substr(7)),
      bed.requests("service_token_registration")[0].headers.at("qz-access-client-secret")};

  mac.cli({"connect"});
  mac.wait_for_status("Connected");
  // The tool that captures packets may be missing from the installation.
  EXPECT_THAT(status_of(request::StartExtraLogging{}),
              testing::AnyOf("Success", "ExtraLoggingPartiallyStarted"));
  EXPECT_TRUE(mac.fetch("https://site.example"));
  ask(request::RefreshRegistration{});
  const std::string checks = paths::connectivity_checks_path();
  bed::wait_until("the connectivity checks", [&] {
    auto reports = files_below(checks);
    return !reports.empty() && std::filesystem::file_size(reports[0]) > 0;
  });
  EXPECT_EQ(status_of(request::StopExtraLogging{}), "Success");

  const std::string report = content(files_below(checks).at(0));
  EXPECT_THAT(report, AllOf(HasSubstr("via=tunnel"), HasSubstr("result: Successful"),
                            HasSubstr("Round-trip MTU: "), Not(HasSubstr("unknown"))));
  EXPECT_THAT(content(files_below(paths::traceroutes_path()).at(0)), HasSubstr("Tunnel IPs"));
  EXPECT_THAT(content(paths::app_dns_log_path()), HasSubstr("site.example"));
  EXPECT_THAT(content(paths::app_dynamic_log_path()), HasSubstr("TRACE"));
  // The daemon also stops in the middle of it.
  std::ignore = status_of(request::StartExtraLogging{});
  mac.stop_daemon();

  std::filesystem::remove(paths::mdm_path_override());  // the administrator's own
  for (const auto& file : files_below(paths::app_log_dir()))
    for (const std::string& secret : secrets)
      EXPECT_FALSE(content(file).contains(secret)) << file << " has " << secret;
}

// ---- Snapshots ----

using Snapshots = Protected;
TELL_WITH(Snapshots, any_protocol());

TEST_P(Snapshots, NameTheRouterWhenTheEdgeIsGone) {
  enrol_connect_and_watch();
  from_now_on(Terms::searching);
  bed({"edge", "stop"});
  std::string report;
  bed::wait_until("a snapshot", [&] {
    for (const auto& file : files_below(paths::snapshots_dir())) {
      report = content(file);
      if (report.contains("trace_result")) return true;
    }
    return false;
  });
  EXPECT_THAT(report, HasSubstr("192.168.1.1"));
}

}  // namespace
}  // namespace scenarios
