/*
 * Answers from /proc and from system calls, keeping nothing between calls. process_group() filters
 * the list of process_ids(), and as processes come and go meanwhile, an id may be out of date when
 * the caller gets it. A process that has gone is an empty answer for its path or name, but an
 * error for watch_exit().
 */
#include "platform/processes.h"

#include <fmt/format.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <charconv>
#include <filesystem>
#include <fstream>

namespace platform {

Result<std::vector<int>> process_ids() {
  std::vector<int> processes;
  std::error_code failure;
  std::filesystem::directory_iterator entry("/proc", failure);
  for (; !failure && entry != std::filesystem::directory_iterator(); entry.increment(failure)) {
    std::string name = entry->path().filename();
    int process = 0;
    // Only a name that is a number to its end is a process: "42" passes, "self" does not.
    auto [end, error] = std::from_chars(name.data(), name.data() + name.size(), process);
    if (error == std::errc() && end == name.data() + name.size()) processes.push_back(process);
  }
  if (failure) return std::unexpected(failure);
  return processes;
}

Result<std::vector<int>> process_group(int group) {
  auto processes = process_ids();
  // For a process that has gone since the listing getpgid() gives -1, so it drops out here.
  if (processes) std::erase_if(*processes, [&](int process) { return getpgid(process) != group; });
  return processes;
}

Result<std::optional<std::string>> executable_path(int process) {
  std::string link = fmt::format("/proc/{}/exe", process);
  std::error_code failure;
  std::string path = std::filesystem::read_symlink(link, failure);
  // Linux also reports a missing file for kernel threads, which run none.
  if (failure == std::errc::no_such_file_or_directory || failure == std::errc::no_such_process ||
      failure == std::errc::permission_denied) {
    return std::nullopt;
  }
  if (failure) return std::unexpected(failure);

  // A program that was replaced or removed while it runs keeps the path that it was started from.
  constexpr std::string_view mark = " (deleted)";
  struct stat file, named;
  // Linux puts the mark behind the path of a removed file, but a file can really be called that.
  // stat() on the link reaches the running file itself, so the mark belongs to the name if the
  // path leads to the same device and inode. A removed "/tool" reads as "/tool (deleted)" and is
  // cut back to "/tool".
  const bool is_its_name = stat(link.c_str(), &file) == 0 && stat(path.c_str(), &named) == 0 &&
                           file.st_dev == named.st_dev && file.st_ino == named.st_ino;
  if (path.ends_with(mark) && !is_its_name) path.resize(path.size() - mark.size());
  return path;
}

std::optional<std::string> process_name(int process) {
  std::ifstream file(fmt::format("/proc/{}/comm", process));
  std::string name;
  if (!std::getline(file, name)) return std::nullopt;
  return name;
}

Result<Descriptor> watch_exit(int process) {
  // The descriptor goes on standing for this process even if its id is used again, and the kernel
  // makes it close on exec by itself.
  Descriptor descriptor(static_cast<int>(syscall(SYS_pidfd_open, process, 0)));
  if (!descriptor) return last_error();
  return descriptor;
}

}  // namespace platform
