#include "settings_manager/layer_file.h"

#include "error/try.h"
#include "events/log.h"
#include "fs/async.h"
#include "paths/paths.h"
#include "text/quote.h"

namespace settings_manager {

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

namespace detail {

async::Task<error::Result<std::string>> read_layer(LayerFile file) {
  std::string path = file.path();
  LOG_DEBUG("{}{}", file.loading, text::quoted(path));
  co_return CO_TRY(co_await fs::async_::read_to_string_nofollow(std::move(path)));
}

void log_not_loaded(const LayerFile& file, const error::Error& error) {
  LOG_INFO("{}", file.not_loaded).with("e", error);
}

async::Task<bool> write_layer(LayerFile file, std::string text) {
  auto written = co_await fs::async_::atomic_write(file.path(), std::move(text));
  if (!written) file.log_not_stored(written.error());
  co_return written.has_value();
}

}  // namespace detail

}  // namespace settings_manager
