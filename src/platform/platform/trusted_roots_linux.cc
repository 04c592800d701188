/*
 * Joins the computer's bundle and the files of a directory below the root into one text. A file
 * that cannot be read fails the whole call.
 */
#include "platform/trusted_roots.h"

#include <filesystem>
#include <fstream>
#include <sstream>

#include "platform/paths.h"

namespace platform {

namespace {

constexpr const char* of_this_computer = "/etc/ssl/certs/ca-certificates.crt";
constexpr const char* added = "/var/db/platform/trusted_roots";

bool append(const std::filesystem::path& file, std::ostream& out) {
  std::ifstream in(file);
  // The newline keeps a last line without one from running into the next section.
  return in && out << in.rdbuf() << '\n';
}

}  // namespace

Result<std::string> trusted_roots() {
  std::ostringstream all;
  if (!append(of_this_computer, all)) return last_error();
  // If the directory cannot be opened, the loop has nothing to visit.
  std::error_code missing;
  for (const auto& file : std::filesystem::directory_iterator(resolve(added), missing)) {
    if (file.path().filename().string().starts_with('.')) continue;  // still being written
    if (!append(file.path(), all)) return last_error();
  }
  return all.str();
}

}  // namespace platform
