// The layers that are stored in files.

#pragma once

#include <string>
#include <string_view>

#include "async/task.h"
#include "error/error.h"
#include "record/record.h"

namespace settings_manager {

struct LayerFile {
  std::string (*path)();
  std::string_view loading;
  std::string_view not_loaded;
  void (*log_not_stored)(const error::Error& error);
};
extern const LayerFile user_overrides_file;
extern const LayerFile consumer_overrides_file;
extern const LayerFile final_overrides_file;

namespace detail {
async::Task<error::Result<std::string>> read_layer(LayerFile file);
void log_not_loaded(const LayerFile& file, const error::Error& error);
async::Task<bool> write_layer(LayerFile file, std::string text);
}  // namespace detail

// The layer of the file; an empty one if it cannot be read. The file stays as it is then, until the
// layer changes.
template <class Layer>
async::Task<Layer> load(LayerFile file) {
  auto text = co_await detail::read_layer(file);
  if (!text) {
    detail::log_not_loaded(file, text.error());
    co_return Layer();
  }
  auto layer = record::from_json<Layer>(*text);
  if (layer) co_return *std::move(layer);
  detail::log_not_loaded(file, layer.error());
  co_return Layer();
}

// Replaces the file as a whole. False if it cannot be written: it stays as it was then, and that is
// logged.
template <class Layer>
async::Task<bool> store(LayerFile file, const Layer& layer) {
  return detail::write_layer(file, record::to_json(layer, json::Layout::pretty));
}

}  // namespace settings_manager
