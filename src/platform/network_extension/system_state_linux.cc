/*
 * Keeps the system's state as text in one file. read_state parses it into a SystemState;
 * change_state does the same under a lock, lets the caller alter that copy and puts the new text
 * in place by a rename. Readers therefore need no lock: they open either the old file or the new
 * one. each_field walks the fields for Writer and Reader alike, which keeps both sides of the
 * format equal.
 */
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iomanip>
#include <sstream>

#include "network_extension/system_state.h"
#include "platform/descriptor.h"
#include "platform/paths.h"

namespace network_extension {

namespace {

std::string folder() { return platform::resolve("/var/db/platform/network_extension"); }

// The file is words and quoted texts. One list of the fields serves for writing and for reading.
struct Writer {
  void number(const auto& value) { out << std::uint64_t(value) << ' '; }
  void text(const std::string& value) { out << std::quoted(value) << ' '; }
  void size(const auto& list) { out << '\n' << list.size() << ' '; }
  std::ostringstream out;
};

struct Reader {
  template <class T>
  void number(T& value) {
    std::uint64_t word = 0;
    in >> word;
    value = T(word);
  }
  void text(std::string& value) { in >> std::quoted(value); }
  void size(auto& list) {
    std::size_t count = 0;
    in >> count;
    // The cap keeps a damaged count from asking for enormous memory.
    list.resize(std::min(count, 1000uz));
  }
  std::ifstream in;
};

// The order of these calls is the file's format, so a field added or moved here changes how
// existing files are read. A fresh state becomes "0 0 0 0", then a line with 0 extensions and a
// line with 0 tunnels.
void each_field(auto& file, SystemState& state) {
  auto numbers = [&file](auto&... values) { (file.number(values), ...); };
  numbers(state.user_approves, state.policy_blocks, state.policy_allows, state.last_id);

  // The keys of a map are const and cannot be read into, so the entries pass through a vector.
  std::vector<std::pair<std::string, ExtensionProperties>> extensions(state.extensions.begin(),
                                                                      state.extensions.end());
  file.size(extensions);
  for (auto& [identifier, extension] : extensions) {
    for (auto* text : {&identifier, &extension.bundle_version, &extension.bundle_short_version})
      file.text(*text);
    numbers(extension.is_enabled, extension.is_awaiting_user_approval, extension.is_uninstalling);
  }
  state.extensions = {extensions.begin(), extensions.end()};

  file.size(state.tunnels);
  for (auto& [c, status, is_managed] : state.tunnels) {
    // A missing provider is stored as an empty text, and an empty text is read as a missing
    // provider.
    std::string provider = c.provider_bundle_identifier.value_or("");
    for (auto* text : {&provider, &c.server_address, &c.localized_description}) file.text(*text);
    if (!provider.empty()) c.provider_bundle_identifier = provider;
    numbers(status, is_managed, c.id, c.generation, c.app_installed, c.enforce_routes,
            c.include_all_networks, c.exclude_local_networks, c.disconnect_on_sleep, c.is_enabled,
            c.is_on_demand_enabled);
    file.size(c.on_demand_rules);
    for (OnDemandRule& rule : c.on_demand_rules) file.number(rule);
  }
}

std::string text_of(SystemState& state) {
  Writer writer;
  each_field(writer, state);
  return std::move(writer.out).str();
}

std::unexpected<Error> failure() {
  return std::unexpected(Error(platform::last_error().error().message()));
}

}  // namespace

SystemState::Tunnel* SystemState::find(std::uint64_t id) {
  auto found =
      std::ranges::find(tunnels, id, [](const Tunnel& tunnel) { return tunnel.configuration.id; });
  return found == tunnels.end() ? nullptr : &*found;
}

SystemState::Tunnel& SystemState::add(VpnConfiguration configuration) {
  // Counting up first makes 1 the first id, as 0 means unsaved. last_id is stored too, so a
  // removed tunnel's id is not given out again.
  configuration.id = ++last_id;
  configuration.generation = 1;
  return tunnels.emplace_back(Tunnel{.configuration = std::move(configuration)});
}

bool SystemState::can_run(const VpnConfiguration& configuration) const {
  auto extension = extensions.find(configuration.provider_bundle_identifier.value_or(""));
  return configuration.is_enabled && extension != extensions.end() && extension->second.is_enabled;
}

std::string change_marker() { return folder() + "/state"; }

Result<SystemState> read_state() {
  SystemState state;
  Reader reader{std::ifstream(change_marker())};
  if (!reader.in.is_open()) return errno == ENOENT ? Result<SystemState>(state) : failure();
  each_field(reader, state);
  // Once an extraction has failed, the later ones fail too, so one test after the last field
  // covers them all.
  if (!reader.in) return std::unexpected(Error("the system's preferences are damaged"));
  return state;
}

Result<> change_state(const std::function<Result<>(SystemState&)>& change) {
  std::error_code ignored;
  if (std::filesystem::create_directories(folder(), ignored)) ::chmod(folder().c_str(), 0777);
  // The folder is locked because the state file itself is replaced by a change. `change` must not
  // call change_state: that would open the folder anew and wait for the lock that its own caller
  // holds.
  platform::Descriptor lock(::open(folder().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (!lock || ::flock(lock.get(), LOCK_EX) != 0) return failure();

  auto state = read_state();
  if (!state) return std::unexpected(state.error());
  std::string before = text_of(*state);
  if (auto changed = change(*state); !changed) return changed;
  std::string after = text_of(*state);
  // Without a difference the file stays, and nobody who watches the marker is woken.
  if (after == before) return {};

  // A draft left by a process that died would make O_EXCL fail.
  std::string draft = folder() + "/.draft";
  ::unlink(draft.c_str());
  platform::Descriptor file(::open(draft.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0644));
  bool is_written = file && ::write(file.get(), after.data(), after.size()) == std::ssize(after);
  if (!is_written || ::rename(draft.c_str(), change_marker().c_str()) != 0) return failure();
  return {};
}

}  // namespace network_extension
