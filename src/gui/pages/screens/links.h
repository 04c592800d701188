#pragma once

#include <string>

#include "host/host.h"

namespace screens {

// Opens a web page in the user's browser, and nothing else. Returns at once.
void open_link(host::Host& host, std::string url);

// An address of the maker's own pages.
std::string help_link(std::string_view path);

}  // namespace screens
