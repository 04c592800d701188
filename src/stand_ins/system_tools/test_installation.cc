/*
 * Links the path of each tool, below the current root, to the one program that answers for them
 * all.
 */
#include "system_tools/test_installation.h"

#include <filesystem>

#include "platform/paths.h"
#include "system_tools/tools.h"

namespace system_tools {

void install_for_test() {
  for (const Tool& tool : all_tools()) {
    std::filesystem::path path = platform::resolve(tool.path);
    std::filesystem::create_directories(path.parent_path());
    // The link's name tells the program which tool to be. An existing path makes this throw.
    std::filesystem::create_symlink(SYSTEM_TOOLS, path);
  }
}

}  // namespace system_tools
