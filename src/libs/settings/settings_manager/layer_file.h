// The layers that are stored in files.

#pragma once

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

#include "async/task.h"
#include "error/io_error.h"
#include "json/value.h"
#include "record/record.h"
#include "record/unreadable.h"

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
async::Task<> keep_damaged(LayerFile file);
async::Task<bool> write_layer(LayerFile file, std::string text);
void log_skipped(const LayerFile& file, const std::vector<std::string>& keys);
bool differ_in_one_character(std::string_view one, std::string_view other);
}  // namespace detail

template <class Layer>
struct LoadedLayer {
  Layer layer;
  bool is_damaged = false;                // the file is there, and nothing of it can be read
  std::vector<std::string> keys = {};     // those of the file
  std::vector<std::string> skipped = {};  // the keys whose values cannot be read

  // Whether the file may have had a value for the key that is lost. The damage may have hit the
  // key.
  bool has_lost(std::string_view key) const {
    return is_damaged || std::ranges::count(skipped, key) > 0 ||
           std::ranges::any_of(
               keys, [&](const auto& one) { return detail::differ_in_one_character(one, key); });
  }
};

// Reads the layer of the file. A value that cannot be read, as of a newer version, is skipped
// alone. Of a damaged file a copy stays beside it, named .damaged. The file itself stays as it is
// until the layer changes.
template <class Layer>
async::Task<LoadedLayer<Layer>> load(LayerFile file) {
  auto text = co_await detail::read_layer(file);
  if (!text) {
    detail::log_not_loaded(file, text.error());
    const auto* io = text.error().template as<error::IoError>();
    if (io && io->kind() == error::IoKind::not_found) co_return LoadedLayer<Layer>();
    co_await detail::keep_damaged(file);
    co_return LoadedLayer<Layer>{.is_damaged = true};
  }
  LoadedLayer<Layer> loaded;
  auto value = json::Value::parse(*text);
  json::Object* members = value ? value->as_object() : nullptr;
  if (members)
    std::ranges::transform(*members, std::back_inserter(loaded.keys), &json::Member::key);

  auto layer = record::from_json<Layer>(*text);
  if (!layer && members) {
    loaded.skipped = record::drop_unreadable<Layer>(*members);
    detail::log_skipped(file, loaded.skipped);
    layer = record::from_value<Layer>(*value);
  }
  if (layer) {
    loaded.layer = *std::move(layer);
  } else {
    detail::log_not_loaded(file, layer.error());
    co_await detail::keep_damaged(file);
    loaded.is_damaged = true;
  }
  co_return loaded;
}

// Replaces the file as a whole. False if it cannot be written: it stays as it was then, and that is
// logged.
template <class Layer>
async::Task<bool> store(LayerFile file, const Layer& layer) {
  return detail::write_layer(file, record::to_json(layer, json::Layout::pretty));
}

}  // namespace settings_manager
