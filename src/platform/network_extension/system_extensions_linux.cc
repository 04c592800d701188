/*
 * Keeps the registration of extensions in the shared SystemState: activation and removal go
 * through change_state(), queries through read_state(). Activation checks the app's copy first,
 * then writes the entry, and lets activation_progress() derive the answer from the stored state.
 * The same function serves later, when the user or a policy has decided.
 */
#include <fstream>
#include <iterator>

#include "network_extension/system_state.h"
#include "platform/code_signature.h"
#include "platform/paths.h"

namespace network_extension {

namespace {

// Enough of a reader for the lists that the build writes.
std::string text_under(const std::string& list, const std::string& key) {
  // Finds the key, then the next string behind it. If the key is missing, the search starts at
  // npos and finds nothing, which gives an empty text.
  std::size_t begin = list.find("<string>", list.find("<key>" + key + "</key>"));
  if (begin == list.npos) return "";
  // The length of "<string>". For a CFBundleVersion followed by <string>42</string>, the result is
  // 42.
  begin += 8;
  return list.substr(begin, list.find('<', begin) - begin);
}

std::unexpected<Error> not_found() {
  return std::unexpected(Error(Error::extension_not_found, "Extension not found"));
}

std::unexpected<Error> forbidden() {
  return std::unexpected(
      Error(Error::forbidden_by_system_policy, "The extension is forbidden by system policy"));
}

}  // namespace

std::string extension_bundle(const std::string& identifier) {
  return platform::resolve("/Applications/Quorvane Vayl.app/Contents/Library/SystemExtensions/" +
                           identifier + ".systemextension");
}

std::string extension_program(const std::string& identifier) {
  return extension_bundle(identifier) + "/Contents/MacOS/" + identifier;
}

Result<std::vector<ExtensionProperties>> extension_properties(const std::string& identifier) {
  auto state = read_state();
  if (!state) return std::unexpected(state.error());
  auto found = state->extensions.find(identifier);
  // Not being registered is a success with an empty list, not an error.
  if (found == state->extensions.end()) return {};
  return std::vector{found->second};
}

Result<RequestResult> activate_extension(const std::string& identifier) {
  std::ifstream file(extension_bundle(identifier) + "/Contents/Info.plist");
  if (!file) return not_found();
  std::string list(std::istreambuf_iterator<char>(file), {});
  // Comes before change_state(), so a copy that fails the check leaves the registered one as it
  // was.
  if (!platform::check_file(extension_program(identifier), {.identifier = identifier})) {
    return std::unexpected(Error(Error::code_signature_invalid, "Invalid code signature"));
  }
  auto registered = change_state([&](SystemState& state) -> Result<> {
    if (state.policy_blocks) return forbidden();
    // Creates a blank entry for a first activation; its is_enabled is false, so it does not count
    // as an update below.
    ExtensionProperties& extension = state.extensions[identifier];
    bool is_approved = state.user_approves || state.policy_allows ||
                       extension.is_enabled;  // nobody is asked about an update
    // Replaces the whole entry, which also clears is_uninstalling. The old is_enabled has to be
    // read before this, as extension refers to the same entry. A first activation that nothing
    // approves ends up waiting; an update of an enabled one stays enabled.
    extension = {.is_enabled = is_approved,
                 .is_awaiting_user_approval = !is_approved,
                 .bundle_version = text_under(list, "CFBundleVersion"),
                 .bundle_short_version = text_under(list, "CFBundleShortVersionString")};
    return {};
  });
  if (!registered) return std::unexpected(registered.error());
  return activation_progress(identifier);
}

Result<RequestResult> activation_progress(const std::string& identifier) {
  auto state = read_state();
  if (!state) return std::unexpected(state.error());
  // Asked before the flags, so a block that came after the approval wins over an enabled
  // extension.
  if (state->policy_blocks) return forbidden();
  // An identifier that is not registered gives a blank entry with both flags false, and so ends in
  // request_canceled below. Nothing is written back from here.
  const ExtensionProperties& extension = state->extensions[identifier];
  if (extension.is_enabled) return RequestResult::completed;
  if (extension.is_awaiting_user_approval) return RequestResult::needs_user_approval;
  return std::unexpected(Error(Error::request_canceled, "The request was canceled"));
}

Result<RequestResult> deactivate_extension(const std::string& identifier) {
  auto removed = change_state([&](SystemState& state) -> Result<> {
    // erase returns how many entries it removed, so a second deactivation fails with
    // extension_not_found.
    if (state.extensions.erase(identifier) == 0) return not_found();
    return {};
  });
  if (!removed) return std::unexpected(removed.error());
  return RequestResult::completed;
}

}  // namespace network_extension
