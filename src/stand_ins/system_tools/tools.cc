/*
 * Holds the table of all tools that the program can answer as, and the code of those that need
 * little of it. They compare their arguments with the exact forms they know and refuse others with
 * exit code 1. security changes the keychain; system_profiler and diskutil read the same list of
 * volumes, so their answers agree; socketfilterfw looks for a marker file.
 */
#include "system_tools/tools.h"

#include <fmt/format.h>

#include <array>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "keychain/certificates.h"
#include "platform/paths.h"
#include "platform/private_files.h"
#include "system_tools/network_setup.h"
#include "system_tools/packages.h"
#include "system_tools/sessions.h"

namespace system_tools {

namespace {

constexpr const char* system_keychain = "/Library/Keychains/System.keychain";

int refuse(std::string_view reason = "these arguments are not understood") {
  fmt::print(stderr, "{}\n", reason);
  return 1;
}

struct Volume {
  std::string mount_point;
  std::string name;
  std::string file_vault;
};

// Without the file there is one volume; an empty file gives none. A line with fewer fields leaves
// the rest empty: after "/Volumes/Data", a tab and "Data", file_vault is empty and diskutil prints
// no FileVault line.
std::vector<Volume> volumes() {
  std::ifstream file(platform::resolve("/var/db/platform/volumes"));
  if (!file) return {{"/", "Macintosh HD", "No"}};
  std::vector<Volume> all;
  for (std::string line; std::getline(file, line);) {
    std::istringstream fields(line);
    Volume& volume = all.emplace_back();
    std::getline(fields, volume.mount_point, '\t');
    std::getline(fields, volume.name, '\t');
    std::getline(fields, volume.file_vault);
  }
  return all;
}

std::string json_string(std::string_view text) {
  std::string written = "\"";
  for (char c : text) {
    bool needs_escape = c == '"' || c == '\\' || static_cast<unsigned char>(c) < 0x20;
    written += needs_escape ? fmt::format("\\u{:04x}", int{c}) : std::string(1, c);
  }
  return written + '"';
}

int security(const Arguments& arguments) {
  // The comparisons below read arguments[2] and back(), which must exist.
  if (arguments.size() < 3) return refuse();
  // The last argument is compared with itself, so any file is taken, while the number of arguments
  // and the other words must match.
  if (arguments == Arguments{"add-trusted-cert", "-d", "-r", "trustRoot", "-k", system_keychain,
                             arguments.back()}) {
    auto pem = platform::read_private_file(arguments.back());
    auto added = pem ? keychain::add_trusted_roots(*pem) : std::unexpected(pem.error());
    return added ? 0 : refuse("Unable to add the certificate: " + added.error().message());
  }
  if (arguments == Arguments{"delete-certificate", "-Z", arguments[2], system_keychain}) {
    auto deleted = keychain::delete_item(arguments[2]);
    return deleted ? 0 : refuse("Unable to delete the certificate: " + deleted.error().message());
  }
  return refuse();
}

int system_profiler(const Arguments& arguments) {
  if (arguments != Arguments{"-json", "SPStorageDataType"}) return refuse();
  std::string list;
  for (const Volume& volume : volumes()) {
    list += fmt::format(R"({}{{"_name": {}, "mount_point": {}}})", list.empty() ? "" : ", ",
                        json_string(volume.name), json_string(volume.mount_point));
  }
  fmt::print("{{\"SPStorageDataType\": [{}]}}\n", list);
  return 0;
}

int diskutil(const Arguments& arguments) {
  if (arguments.size() != 2 || arguments[0] != "info") return refuse();
  for (const Volume& volume : volumes()) {
    if (volume.mount_point != arguments[1]) continue;
    fmt::print("   Volume Name:               {}\n", volume.name);
    fmt::print("   Mount Point:               {}\n", volume.mount_point);
    if (!volume.file_vault.empty())
      fmt::print("   FileVault:                 {}\n", volume.file_vault);
    return 0;
  }
  return refuse("Could not find disk: " + arguments[1]);
}

int socketfilterfw(const Arguments& arguments) {
  if (arguments != Arguments{"--getglobalstate"}) return refuse();
  bool is_on =
      std::filesystem::exists(platform::resolve("/var/db/platform/application_firewall/enabled"));
  // The format {:d} writes the bool as a number: "Firewall is enabled. (State = 1)".
  fmt::print("Firewall is {}. (State = {:d})\n", is_on ? "enabled" : "disabled", is_on);
  return 0;
}

}  // namespace

std::span<const Tool> all_tools() {
  // Static, so that the returned span stays valid. The program finds a tool by its file name
  // alone, so no two paths may end in the same name.
  static constexpr std::array<Tool, 10> tools = {{
      {"/usr/bin/security", security},
      {"/usr/sbin/system_profiler", system_profiler},
      {"/usr/sbin/diskutil", diskutil},
      {"/usr/sbin/networksetup", networksetup},
      {"/usr/libexec/ApplicationFirewall/socketfilterfw", socketfilterfw},
      {"/usr/sbin/installer", installer},
      {"/usr/sbin/pkgutil", pkgutil},
      {"/bin/launchctl", launchctl},
      {"/usr/bin/sudo", sudo},
      {"/usr/bin/defaults", defaults},
  }};
  return tools;
}

}  // namespace system_tools
