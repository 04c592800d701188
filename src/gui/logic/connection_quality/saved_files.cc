/*
 * Picks a folder for the user's files, builds names with a time in it, and writes reports and
 * copies. save_report gets its path from new_output_path, which runs the blocking output_folder
 * through async::blocking; save_private_copy takes both paths from its caller. A missing folder
 * travels up as an empty optional and is logged only where it is found.
 */
#include "connection_quality/saved_files.h"

#include <cstdlib>
#include <filesystem>

#include "async/blocking.h"
#include "async/time.h"
#include "connection_quality/formats.h"
#include "error/try.h"
#include "events/log.h"
#include "fs/async.h"
#include "fs/directory.h"
#include "fs/path.h"
#include "fs/temporary_file.h"

namespace connection_quality {

using async::Task;

std::optional<std::string> output_folder() {
  const char* home = std::getenv("HOME");
  if (!home || !*home) {
    LOG_ERROR("The user has no home folder");
    return std::nullopt;
  }
  std::error_code ignored;
  const std::filesystem::path folder(home);
  // The desktop is only looked for, never made. With the error code, a failed check does not throw
  // but counts as no desktop.
  if (std::filesystem::is_directory(folder / "Desktop", ignored)) return folder / "Desktop";
  auto made = fs::create_dir_all_safe(folder / "Downloads");
  if (made) return *std::move(made);
  LOG_ERROR("There is no folder for the user's files").with("err", made.error());
  return std::nullopt;
}

Task<std::optional<std::string>> new_output_path(std::string begin, std::string extension) {
  const auto folder = co_await async::blocking(output_folder);
  if (!folder) co_return std::nullopt;
  co_return *folder + "/" + begin + local_time(async::wall_now(), "%Y%m%d-%H%M%S") + extension;
}

Task<fs::Result<>> save_private_copy(std::string from, std::string to) {
  co_return co_await async::blocking([from, to]() -> fs::Result<> {
    // The temporary file lies in the target's folder because a rename cannot cross file systems.
    // The target thus appears only when the copy is complete, and replaces a file of that name.
    auto copy = TRY(fs::TemporaryFile::create(fs::parent_directory(to).value_or(".")));
    TRY(fs::copy_nofollow(from, copy.path()));
    if (std::rename(copy.path().c_str(), to.c_str()) != 0) return platform::last_error();
    copy.keep();
    return {};
  });
}

Task<std::optional<std::string>> save_report(std::string report) {
  const auto path = co_await new_output_path("quorvane-ovira-report-", ".txt");
  if (!path) co_return std::nullopt;
  const auto written = co_await fs::async_::atomic_write(*path, std::move(report));
  if (written) co_return path;
  LOG_ERROR("Failed to save the diagnostics report").with("err", written.error());
  co_return std::nullopt;
}

}  // namespace connection_quality
