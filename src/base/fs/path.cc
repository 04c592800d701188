/*
 * Takes paths apart purely as text. parent_directory and file_name share split, which first drops
 * slashes and "." at the end; same_path compares the lists that components makes.
 */
#include "fs/path.h"

#include <algorithm>

namespace fs {

namespace {

struct Halves {
  std::string_view parent;
  std::string_view name;
};

// Stops at one character, so that "/" remains the root.
std::string_view without_slashes_at_end(std::string_view path) {
  while (path.size() > 1 && path.ends_with('/')) path.remove_suffix(1);
  return path;
}

// "/a/b/./" shrinks to "/a/b/." and then "/a/b", which gives "/a" and "b". For "/" the name is
// empty, for "b" the parent is.
Halves split(std::string_view path) {
  path = without_slashes_at_end(path);
  while (path.ends_with("/.")) path = without_slashes_at_end(path.substr(0, path.size() - 1));
  std::size_t name = path.rfind('/') + 1;  // 0 when there is none
  return {without_slashes_at_end(path.substr(0, name)), path.substr(name)};
}

}  // namespace

std::optional<std::string> parent_directory(std::string_view path) {
  auto [parent, name] = split(path);
  if (name.empty()) return std::nullopt;
  return std::string(parent.empty() ? "." : parent);
}

std::optional<std::string> file_name(std::string_view path) {
  std::string_view name = split(path).name;
  if (name.empty() || name == "." || name == "..") return std::nullopt;
  return std::string(name);
}

std::vector<std::string> components(std::string_view path) {
  std::vector<std::string> found;
  while (!path.empty()) {
    std::string_view component = path.substr(0, path.find('/'));
    // The last component has no slash after it: for "b" this removes min(2, 1) characters.
    path.remove_prefix(std::min(component.size() + 1, path.size()));
    if (!component.empty() && component != ".") found.emplace_back(component);
  }
  return found;
}

bool same_path(std::string_view a, std::string_view b) {
  return a.starts_with('/') == b.starts_with('/') && components(a) == components(b);
}

}  // namespace fs
