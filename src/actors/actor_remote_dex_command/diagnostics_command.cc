#include "actor_remote_dex_command/diagnostics_command.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cstdio>

#include "async/blocking.h"
#include "async/time.h"
#include "child_process/beside.h"
#include "child_process/nobody.h"
#include "error/try.h"
#include "events/log.h"
#include "fs/directory.h"
#include "fs/path.h"
#include "fs/status.h"
#include "platform/users.h"
#include "text/utf8.h"
#include "zip/reader.h"

namespace actor_remote_dex_command {

namespace {

using namespace std::chrono_literals;
using privileged_collection::Scope;
using enum api_dex::RemoteDexCommandErrorName;
using SharedFile = std::shared_ptr<fs::TemporaryFile>;

constexpr double megabyte = 1024 * 1024;
// A collection that tests all routes takes minutes.
constexpr auto time_limit = 20min;

std::unexpected<RemoteDexCommandError> failed(api_dex::RemoteDexCommandErrorName name,
                                              std::string why) {
  return std::unexpected(RemoteDexCommandError{name, std::move(why)});
}

// A file that the tool can write, and no other user can read. Blocks.
error::Result<SharedFile> create_output() {
  auto file = TRY(child_process::get_named_temp_file_for_nobody());
  auto nobody = platform::find_user("nobody");
  if (!nobody) return std::unexpected("Unable to obtain uid/gid of the 'nobody' user");
  TRY(fs::set_owner(file.file(), nobody->id), "Failed to give the temp file to 'nobody'");
  return std::make_shared<fs::TemporaryFile>(std::move(file));
}

// Takes the file back, and gives its size. It must still be the one that the tool was given: what
// that has put in its place could be any file that only root can read. Blocks.
error::Result<double> get_zip_artifact_size_mb(fs::TemporaryFile& archive) {
  TRY(fs::set_owner(archive.file(), 0), "Failed to take the zip artifact back");
  struct stat own = {}, placed = {};
  if (::fstat(archive.file().descriptor(), &own) != 0 ||
      ::lstat(archive.path().c_str(), &placed) != 0 || own.st_dev != placed.st_dev ||
      own.st_ino != placed.st_ino) {
    return std::unexpected("Failed to open zip artifact file");
  }
  TRY(zip::Reader::open(archive.file()), "Failed to open zip archive");
  return static_cast<double>(own.st_size) / megabyte;
}

std::vector<std::string> arguments_for(const DiagnosticsOrder& order, const std::string& output) {
  std::vector<std::string> arguments;
  if (order.args.test_all_routes) arguments.emplace_back("--enable-all-routes");
  arguments.insert(arguments.end(), {"--output", output});
  if (order.is_captive_portal)
    arguments.insert(arguments.end(), {"captive-portal", "--accept-current-ssid"});
  return arguments;
}

async::Task<error::Result<child_process::ChildOutput>> launch(std::vector<std::string> arguments,
                                                              Scope scope) {
  auto program =
      CO_TRY(child_process::program_beside("vayl-diag"), "Failed to build the vayl-diag command");
  const auto nobody = co_await async::blocking([] { return platform::find_user("nobody"); });
  if (!nobody) co_return std::unexpected("Unable to obtain uid/gid of the 'nobody' user");
  auto on_behalf = std::make_shared<std::optional<privileged_collection::OnBehalf>>();
  co_return co_await child_process::launch_command_as_nobody(
      std::move(program), std::move(arguments), [on_behalf, scope, user = nobody->id](int process) {
        on_behalf->emplace(
            privileged_collection::Requester{static_cast<std::uint32_t>(process), {user}}, scope);
      });
}

async::Task<error::Result<child_process::ChildOutput>> run_tool(DiagnosticsTool tool,
                                                                DiagnosticsOrder order,
                                                                std::string output) {
  auto ended = co_await async::timeout(time_limit, tool(arguments_for(order, output), order.scope));
  if (!ended) co_return std::unexpected("vayl-diag has not ended in time");
  co_return *std::move(ended);
}

// In a directory that is root's. Blocks.
fs::Result<> place_bundle(const std::string& archive, const std::string& bundle,
                          users::UserId user) {
  const std::string directory =
      TRY(fs::create_dir_all_safe(fs::parent_directory(bundle).value_or("/")));
  auto copy = TRY(fs::TemporaryFile::create(directory));
  TRY(fs::copy_nofollow(archive, copy.path()));
  TRY(fs::set_owner(copy.file(), user.value));
  if (std::rename(copy.path().c_str(), bundle.c_str()) != 0) return platform::last_error();
  copy.keep();
  return {};
}

}  // namespace

DiagnosticsTool diagnostics_tool() { return launch; }

async::Task<Executed<>> run_vayl_diag(DiagnosticsTool tool, DiagnosticsOrder order) {
  auto not_launched = [](const error::Error& why) {
    LOG_ERROR("Failed to launch vayl-diag utility").with("err", why);
    return failed(FailedToRunCommand, why.message());
  };
  // Users' captures must not cost the administrator the rest: they get half of the archive at most.
  order.scope.largest_captures =
      std::min(order.scope.largest_captures, std::uint64_t{order.args.max_file_size_mb} << 19);
  auto archive = co_await async::blocking(create_output);
  if (!archive) co_return not_launched(archive.error());
  auto ended = co_await run_tool(std::move(tool), order, (*archive)->path());
  if (!ended) co_return not_launched(ended.error());
  LOG_DEBUG("vayl-diag child process finished").with("exit_status", ended->status.raw);
  if (!ended->status.success()) {
    LOG_DEBUG("vayl-diag child process failed")
        .with("stdout", text::lossy_utf8(ended->output))
        .with("stderr", text::lossy_utf8(ended->error));
  }

  auto size =
      co_await async::blocking([file = *archive] { return get_zip_artifact_size_mb(*file); });
  if (!size) {
    LOG_ERROR("Failed to retrieve the zip artifact file size").with("err", size.error());
    co_return failed(FailedToCreateZipFile, size.error().message());
  }
  if (*size > order.args.max_file_size_mb) {
    LOG_WARN("Discarding vayl-diag zip as it exceeds the max limit of {}mb",
             order.args.max_file_size_mb)
        .with("zip_file_size_mb", *size);
    co_return std::unexpected(RemoteDexCommandError{SizeLimitExceeded});
  }
  if (!ended->status.success())
    LOG_WARN("vayl-diag reported an error but still generated a valid zip");
  co_return CommandArtifact{std::move(**archive), ended->status.success()
                                                      ? ExecutionStatus::Success
                                                      : ExecutionStatus::PartialSuccess};
}

async::Task<Executed<void>> run_local_vayl_diag(DiagnosticsTool tool, std::string bundle,
                                                bool is_captive_portal, users::UserId user) {
  const Scope scope = user.value == 0 ? Scope::all_users() : Scope::of(user);
  auto artifact = CO_TRY(co_await run_vayl_diag(
      std::move(tool), {.is_captive_portal = is_captive_portal, .scope = scope}));
  auto archive =
      std::make_shared<fs::TemporaryFile>(std::get<fs::TemporaryFile>(std::move(artifact.content)));
  auto placed = co_await async::blocking([archive, bundle = std::move(bundle), user] {
    return place_bundle(archive->path(), bundle, user);
  });
  if (!placed) co_return failed(FailedToCreateZipFile, placed.error().to_text());
  co_return {};
}

}  // namespace actor_remote_dex_command
