#pragma once

#include <expected>
#include <functional>
#include <string>

#include "async/task.h"
#include "error/error.h"

namespace vayl_updater {

struct DownloadedPackage {
  std::string path;
  std::string signature;  // as the server sent it
};

struct DownloadError {
  error::Error error;
  bool is_permanent = true;  // another attempt would fail too
};

// One attempt to fetch the package of a version into a folder, which it empties first.
// `on_accepted` is called with the path of the file before it is written.
async::Task<std::expected<DownloadedPackage, DownloadError>> download_package(
    std::string version, std::string folder,
    std::function<error::Result<>(const std::string& path)> on_accepted);

}  // namespace vayl_updater
