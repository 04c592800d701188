#pragma once

#include <string>

namespace app {

// Where this user's logs lie, which support asks for. Makes the folder if it is missing.
std::string log_folder();

}  // namespace app
