// Here a package is a line with these two, after the word "package", and a tar archive behind it.
// tools/package/make_package.py makes it, and the stand-in for the installer installs it.

#include "platform/package.h"

#include <fstream>
#include <sstream>

namespace platform {

Result<PackageInfo> read_package_info(const std::string& file) {
  std::ifstream package(file, std::ios::binary);
  if (!package) return last_error();
  char first_line[256] = "";
  package.getline(first_line, sizeof first_line);
  std::istringstream words(package ? first_line : "");
  std::string mark;
  PackageInfo info;
  if (!(words >> mark >> info.identifier >> info.version) || mark != "package")
    return std::unexpected(make_error_code(std::errc::invalid_argument));
  return info;
}

}  // namespace platform
