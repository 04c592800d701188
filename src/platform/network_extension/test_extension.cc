/*
 * Puts a small signed extension on disk for tests and edits the stored state through change_state.
 * A failure to sign or to change throws, because .value() is taken.
 */
#include "network_extension/test_extension.h"

#include <filesystem>
#include <fstream>

#include "platform/code_signature.h"

namespace network_extension {

void install_test_extension(const std::string& identifier, const std::string& build,
                            const std::string& script) {
  std::filesystem::path program = extension_program(identifier);
  std::filesystem::create_directories(program.parent_path());
  std::ofstream(program) << "#!/bin/sh\n" << script;
  std::filesystem::permissions(program, std::filesystem::perms::owner_all);
  // Signed only after the script is written and its stream closed, so that the signature is made
  // over the finished program.
  platform::sign_file(program, identifier, "TEAM").value();
  std::ofstream(extension_bundle(identifier) + "/Contents/Info.plist")
      << "<dict><key>CFBundleVersion</key><string>" << build << "</string>"
      << "<key>CFBundleShortVersionString</key><string>1." << build << "</string></dict>";
}

void change_system(const std::function<void(SystemState&)>& change) {
  // `change` answers nothing; the comma adds the success that change_state needs to keep its work.
  change_state([&](SystemState& state) -> Result<> { return change(state), Result<>(); }).value();
}

}  // namespace network_extension
