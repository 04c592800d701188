#include "platform/paths.h"

#include <atomic>
#include <cstdlib>
#include <filesystem>

#include "platform/temporary_root.h"

namespace platform {

namespace {

namespace fs = std::filesystem;

std::atomic<const std::string*> temporary_root = nullptr;

// Creates the directories that exist on every Mac from the start.
void furnish(const fs::path& root) {
  std::error_code failure;  // shows when the directory is used
  if (fs::create_directories(root / "tmp", failure)) {
    fs::permissions(root / "tmp", fs::perms::all | fs::perms::sticky_bit, failure);
  }
}

std::string root_from_environment() {
  const char* directory = std::getenv("PLATFORM_ROOT");
  if (!directory || !*directory) return "/";
  furnish(directory);
  return fs::canonical(directory);  // throws if it could not be made: nothing would work
}

bool lies_in(const std::string& path, const std::string& directory) {
  return path.starts_with(directory) &&
         (path.size() == directory.size() || path[directory.size()] == '/');
}

}  // namespace

const std::string& root() {
  if (const std::string* directory = temporary_root.load()) return *directory;
  static const std::string directory = root_from_environment();
  return directory;
}

std::string resolve(const std::string& path) {
  const std::string& top = root();
  if (!path.starts_with('/') || top == "/" || lies_in(path, top)) return path;
  return top + path;
}

std::string unresolve(const std::string& path) {
  const std::string& top = root();
  if (top == "/" || !lies_in(path, top)) return path;
  return path.size() == top.size() ? "/" : path.substr(top.size());
}

TemporaryRoot::TemporaryRoot() {
  std::string name = fs::canonical(fs::temp_directory_path()) / "root.XXXXXX";
  if (!mkdtemp(name.data())) {
    throw fs::filesystem_error("no temporary root", name, {errno, std::system_category()});
  }
  directory_ = name;
  // Children that run as another user must find their way through it.
  fs::permissions(directory_, fs::perms(0755));
  furnish(directory_);
  outer_ = temporary_root.exchange(&directory_);
}

TemporaryRoot::~TemporaryRoot() {
  temporary_root = outer_;
  std::error_code ignored;
  fs::remove_all(directory_, ignored);
}

}  // namespace platform
