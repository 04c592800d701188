#pragma once

namespace system_tools {

// For tests: puts the tools into the current root, as `cmake --install` does. The test's program
// must depend on the target system_tools_program.
void install_for_test();

}  // namespace system_tools
