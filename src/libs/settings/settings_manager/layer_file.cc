/*
 * Does the file work beneath load() and store(): reading a layer's text, keeping a copy of a
 * damaged file and replacing a file as a whole. A LayerFile carries what differs between the
 * layers, which are the path and the log texts. Writing and copying run through async::blocking(),
 * so that a slow disk does not hold up other tasks. Failures are logged here, and write_layer()
 * also reports them to its caller, who may try again.
 */
#include "settings_manager/layer_file.h"

#include <filesystem>
#include <numeric>

#include "async/blocking.h"
#include "error/try.h"
#include "events/log.h"
#include "fs/async.h"
#include "fs/remove.h"
#include "paths/paths.h"
#include "text/quote.h"

namespace settings_manager {

// The path is a function, since a path built at run time could not be part of a constinit object.
// It is asked for anew at each use.
constinit const LayerFile user_overrides_file = {
    .path = paths::app_settings_path,
    .loading = "Loading settings from file ",
    .not_loaded = "User preferences not loaded",
    .log_not_stored =
        [](const error::Error& error) {
          LOG_WARN("Unable to store local user overrides").with("e", error);
        },
};

constinit const LayerFile consumer_overrides_file = {
    .path = paths::consumer_specific_settings_path,
    .loading = "Loading consumer settings from file ",
    .not_loaded = "Consumer preferences not loaded",
    .log_not_stored =
        [](const error::Error& error) {
          LOG_WARN("Unable to store consumer overrides").with("e", error);
        },
};

constinit const LayerFile final_overrides_file = {
    .path = paths::final_overrides_settings_path,
    .loading = "Loading final overrides settings from file ",
    .not_loaded = "Final override settings not loaded",
    .log_not_stored =
        [](const error::Error& error) {
          LOG_WARN("Unable to store final overrides").with("err", error);
        },
};

namespace {

// A file of this size makes room for the settings when the disk is full. Otherwise a crash would
// forget what the user has just been told is done, such as that the device connects.
constexpr std::size_t reserve_size = 64 << 10;

// Tries a second time only if the disk is full and there was a reserve to delete. Another error is
// returned as it is, with the reserve untouched.
fs::Result<> write_with_reserve(const std::string& path, const std::string& text) {
  const std::string reserve = paths::settings_reserve_path();
  auto written = fs::atomic_write_with(path, text);
  if (!written && written.error().code() == ENOSPC && fs::remove_file_nofollow(reserve))
    return fs::atomic_write_with(path, text);
  std::error_code ignored;
  // Puts the reserve back at the first write that succeeds without needing it. Its own failure is
  // ignored, because the settings are already stored by then.
  if (written && !std::filesystem::exists(reserve, ignored))
    std::ignore = fs::atomic_write_with(reserve, std::string(reserve_size, '\0'));
  return written;
}

}  // namespace

namespace detail {

async::Task<error::Result<std::string>> read_layer(LayerFile file) {
  std::string path = file.path();
  LOG_DEBUG("{}{}", file.loading, text::quoted(path));
  co_return CO_TRY(co_await fs::async_::read_to_string_nofollow(std::move(path)));
}

void log_not_loaded(const LayerFile& file, const error::Error& error) {
  LOG_INFO("{}", file.not_loaded).with("e", error);
}

// A folder in the file's place would keep the layer from being stored. The empty file that takes
// its place tells the next start, too, that settings were lost.
async::Task<> keep_damaged(LayerFile file) {
  std::string path = file.path();
  auto kept = co_await async::blocking([path]() -> fs::Result<> {
    std::error_code ignored;
    // symlink_status() looks at the entry itself, so a link to a folder is not taken for a folder.
    if (std::filesystem::is_directory(std::filesystem::symlink_status(path, ignored))) {
      TRY(fs::put_aside(path));
      return fs::atomic_write_with(path, "");
    }
    // Copies instead of moving, so the damaged file stays in place. If it cannot be read, TRY
    // returns that error and the log below says that there is no copy.
    return fs::atomic_write_with(path + ".damaged", TRY(fs::read_nofollow(path)));
  });
  LOG_WARN("The settings of a damaged file are lost")
      .with("path", path)
      .with("copy", kept ? path + ".damaged" : "none: " + kept.error().to_text());
}

void log_skipped(const LayerFile& file, const std::vector<std::string>& keys) {
  for (const std::string& key : keys) {
    LOG_WARN("Skipping a setting whose value cannot be read")
        .with("key", key)
        .with("path", file.path());
  }
}

// Counts the positions that differ: "always_on" and "always_in" give 1 and so true, equal texts
// give 0 and so false. The sizes are compared first because the count walks both texts by the
// length of the first.
bool differ_in_one_character(std::string_view one, std::string_view other) {
  return one.size() == other.size() &&
         std::transform_reduce(one.begin(), one.end(), other.begin(), 0, std::plus(),
                               std::not_equal_to()) == 1;
}

async::Task<bool> write_layer(LayerFile file, std::string text) {
  // The lambda owns the path and the text, so they live as long as the work on the other thread.
  auto written = co_await async::blocking(
      [path = file.path(), text = std::move(text)] { return write_with_reserve(path, text); });
  if (!written) file.log_not_stored(written.error());
  co_return written.has_value();
}

}  // namespace detail

}  // namespace settings_manager
