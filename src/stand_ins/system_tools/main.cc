/*
 * Picks the tool whose file name matches the name the program was started under, and exits with
 * that tool's code, or with 2 when none matches.
 */
#include <cstdio>
#include <filesystem>

#include "system_tools/tools.h"

int main(int count, char** arguments) {
  auto name = std::filesystem::path(count > 0 ? arguments[0] : "").filename();
  for (const auto& tool : system_tools::all_tools()) {
    if (std::filesystem::path(tool.path).filename() == name) {
      return tool.run({arguments + 1, arguments + count});
    }
  }
  std::fputs("This program answers under the name of the tool that it stands for.\n", stderr);
  return 2;
}
