#include "events/call_site.h"

#include <mutex>
#include <set>
#include <string>

#include "text/enum_table.h"

namespace events {

namespace {

// The part of a path from its module on, whatever stands before it: a checkout, the layer, an area.
std::string_view path_in_layer(std::string_view path) {
  auto source = path.rfind("/src/");
  if (source != path.npos) {
    path.remove_prefix(source + 5);
  } else if (path.starts_with("src/")) {
    path.remove_prefix(4);
  } else {
    return path.substr(path.rfind('/') + 1);
  }
  for (std::string_view layer_with_areas : {"libs/", "gui/"})
    if (path.starts_with(layer_with_areas)) path.remove_prefix(layer_with_areas.size());
  return path.substr(path.find('/') + 1);
}

// settings/queries.cc is settings::queries. A file with the name of its
// folder stands for the folder, and so does a program's main.cc.
std::string module_path(std::string_view file) {
  std::string_view path = path_in_layer(file);
  path = path.substr(0, path.rfind('.'));
  auto slash = path.rfind('/');
  if (slash != path.npos) {
    std::string_view folder = path.substr(0, slash);
    std::string_view name = path.substr(slash + 1);
    if (name == "main" || name == folder.substr(folder.rfind('/') + 1)) path = folder;
  }
  std::string target;
  for (char c : path) c == '/' ? target += "::" : target += c;
  return target;
}

const char* keep(std::string text) {
  static std::mutex mutex;
  static auto& kept = *new std::set<std::string>;
  std::lock_guard lock(mutex);
  return kept.insert(std::move(text)).first->c_str();
}

}  // namespace

std::string_view to_text(Level level) {
  constexpr text::EnumTable<Level> texts{{"TRACE", "DEBUG", "INFO", "WARN", "ERROR"}};
  return texts[level];
}

std::string_view CallSite::target() const {
  const char* target = target_.load(std::memory_order_acquire);
  if (!target) target_.store(target = keep(module_path(file)), std::memory_order_release);
  return target;
}

bool CallSite::belongs_to(std::string_view topic) const {
  std::string_view path = target();
  if (!path.starts_with(topic)) return false;
  return names_target_ || path.size() == topic.size() || path[topic.size()] == ':';
}

}  // namespace events
