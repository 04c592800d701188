// Paths as texts: nothing is looked up.

#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace fs {

// "." for a bare name; nothing for "/" and the empty path.
std::optional<std::string> parent_directory(std::string_view path);
// The last component; nothing when that is none or "..".
std::optional<std::string> file_name(std::string_view path);

// The names between the slashes, without "." and empty ones.
std::vector<std::string> components(std::string_view path);
// Whether both have the same components, and both or neither begin at the root.
bool same_path(std::string_view a, std::string_view b);

}  // namespace fs
