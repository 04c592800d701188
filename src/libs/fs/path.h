// The two halves of a path, as text: nothing is looked up.

#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace fs {

// "." for a bare name; nothing for "/" and the empty path.
std::optional<std::string> parent_directory(std::string_view path);
// The last component; nothing when that is none or "..".
std::optional<std::string> file_name(std::string_view path);

}  // namespace fs
