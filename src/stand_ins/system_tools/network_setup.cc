/*
 * Answers for networksetup from the links that routing finds. It lists the ethernet links anew,
 * names them as services, and finds the requested one by name. Turning a service off first saves
 * the `ip` commands that will restore it, then takes the link down; turning it on brings the link
 * up, replays the saved commands and removes their file. That file is also the answer to whether
 * the service is enabled, so no state lives in memory.
 */
#include "system_tools/network_setup.h"

#include <fmt/format.h>

#include <array>
#include <cstdio>
#include <fstream>
#include <sstream>

#include "config_store/store.h"
#include "platform/paths.h"
#include "platform/private_files.h"
#include "routing/links.h"

namespace system_tools {

namespace {

struct Service {
  std::string name;
  routing::Link link;
};

// Names count up per kind in the order of the links: two wired and one wireless give "Ethernet",
// "Ethernet 2" and "Wi-Fi". If the links cannot be read, the list is empty and no name is
// recognized.
std::vector<Service> services() {
  std::vector<Service> all;
  for (routing::Link& link : routing::links().value_or(std::vector<routing::Link>())) {
    if (link.kind != routing::Link::ethernet) continue;
    const char* kind = config_store::wifi_name(link.name) ? "Wi-Fi" : "Ethernet";
    // The first of each kind has no number.
    int number = 1;
    for (const Service& other : all) number += other.name.starts_with(kind);
    all.push_back({number == 1 ? kind : fmt::format("{} {}", kind, number), std::move(link)});
  }
  return all;
}

// Returns the output of `ip`. The device's name is one of the kernel's, so the shell is safe.
std::string output_of(const std::string& command) {
  std::FILE* pipe = ::popen(command.c_str(), "r");
  if (!pipe) return "";
  std::string output;
  std::array<char, 4096> piece;
  while (const std::size_t size = std::fread(piece.data(), 1, piece.size(), pipe))
    output.append(piece.data(), size);
  ::pclose(pipe);
  return output;
}

// With -force, `ip` goes on after a line that fails, but its exit code still tells of the failure.
// pclose waits for it to finish.
bool run_batch(const std::string& family, const std::string& lines) {
  std::FILE* pipe = ::popen(("/sbin/ip " + family + " -force -batch -").c_str(), "w");
  if (!pipe) return false;
  std::fwrite(lines.data(), 1, lines.size(), pipe);
  return ::pclose(pipe) == 0;
}

// The lines for `ip` that bring back what an interface loses when it goes down: its IPv6 addresses
// and all routes.
std::string commands_to_restore(const std::string& device) {
  // Addresses go before routes, as a gateway must be reachable when its route is added.
  std::string commands;
  std::istringstream addresses(
      output_of("/sbin/ip -6 -oneline address show scope global dev " + device));
  for (std::string line; std::getline(addresses, line);) {
    std::string number, name, family, address;
    // The fourth word is the address with its prefix length, after the index, the device and
    // "inet6".
    std::istringstream(line) >> number >> name >> family >> address;
    commands += fmt::format("address replace {} dev {}\n", address, device);
  }
  for (const char* family : {"-4", "-6"}) {
    std::istringstream routes(
        output_of(fmt::format("/sbin/ip {} route show dev {}", family, device)));
    // `ip` leaves the device out when it is asked about a single one, so it is added again:
    // "default metric 100" becomes "route replace default metric 100 dev eth0". The kernel makes
    // its own routes again with the addresses.
    for (std::string line; std::getline(routes, line);)
      if (!line.contains("proto kernel"))
        commands += fmt::format("route replace {} dev {}\n", line, device);
  }
  return commands;
}

// The file that exists while a device's service is off.
std::string file_for(const std::string& device) {
  return platform::resolve("/var/db/platform/network_services/" + device);
}

bool turn(const std::string& device, bool on) {
  const std::string kept = file_for(device);
  if (!on) {
    // If the device is off already, the state that was kept first counts.
    if (!platform::read_private_file(kept) &&
        !platform::write_private_file(kept, commands_to_restore(device)))
      return false;
    return run_batch("", "link set " + device + " down\n");
  }
  // Without a kept file only the link goes up.
  const auto commands = platform::read_private_file(kept);
  const bool is_on = run_batch("", "link set " + device + " up\n" + commands.value_or(""));
  std::remove(kept.c_str());
  return is_on;
}

int fail(std::string_view reason) {
  fmt::print("** Error: {}\n", reason);
  return 4;
}

}  // namespace

int networksetup(const Arguments& arguments) {
  if (arguments == Arguments{"-listallhardwareports"}) {
    for (const auto& [name, link] : services()) {
      fmt::print("\nHardware Port: {}\nDevice: {}\nEthernet Address: {}\n", name, link.name,
                 link.hardware_address);
    }
    return 0;
  }
  const bool is_question = arguments.size() == 2 && arguments[0] == "-getnetworkserviceenabled";
  if (!is_question && (arguments.size() != 3 || arguments[0] != "-setnetworkserviceenabled"))
    return fail("The command is not recognized.");
  for (const auto& [name, link] : services()) {
    if (name != arguments[1]) continue;
    if (is_question) {
      fmt::print("{}\n", platform::read_private_file(file_for(link.name)) ? "Disabled" : "Enabled");
      return 0;
    }
    return turn(link.name, arguments[2] == "on") ? 0 : fail("The service could not be changed.");
  }
  return fail(arguments[1] + " is not a recognized network service.");
}

}  // namespace system_tools
