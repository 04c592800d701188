/*
 * Finds out which programs may hold the ports that could not be bound, and logs them.
 * `log_bound_sockets` runs `lsof`, matches each listed socket with the failed addresses and
 * returns the names of the programs. A failure to get the listing is logged as well and gives no
 * names at all, which differs from an empty list.
 */
#include "bound_ports/bound_ports.h"

#include <algorithm>
#include <map>
#include <sstream>

#include "child_process/command.h"
#include "events/log.h"
#include "platform/paths.h"

namespace bound_ports {
namespace {

using namespace std::chrono_literals;

// The address of a socket with this name, if it stands in the way of one that failed.
std::optional<ip::SocketAddress> conflict_of(const std::string& name, const Addresses& failed) {
  // An exact match comes first. Otherwise a socket on the unspecified address conflicts with any
  // failed address of the same port.
  auto address = ip::SocketAddress::from_text(name);
  if (address && failed.contains(*address)) return *address;
  for (const ip::SocketAddress& wanted : failed) {
    if (address && address->address.is_unspecified() && address->port == wanted.port)
      return *address;
    // `lsof` writes a wildcard as `*`. With port 53 wanted, `*:53` matches and is reported as the
    // unspecified IPv4 address; the colon in the suffix keeps `*:153` from matching.
    if (name.starts_with('*') && name.ends_with(":" + std::to_string(wanted.port)))
      return ip::SocketAddress{ip::Address(0, 0, 0, 0), wanted.port};
  }
  return std::nullopt;
}

// COMMAND PID USER FD TYPE DEVICE SIZE/OFF NODE NAME
std::map<ip::SocketAddress, std::string> parse_lsof_output(const std::string& listing,
                                                           const Addresses& failed) {
  // Keyed by address, so when several lines name the same one, the last command is kept.
  std::map<ip::SocketAddress, std::string> conflicts;
  std::istringstream lines(listing);
  for (std::string line; std::getline(lines, line);) {
    std::istringstream words(line);
    std::vector<std::string> fields;
    for (std::string field; words >> field;) fields.push_back(field);
    // The name is the ninth field, and a state such as `(LISTEN)` after it is ignored. The heading
    // has nine fields as well, but its `NAME` matches no address.
    if (fields.size() < 9) continue;
    if (auto address = conflict_of(fields[8], failed)) conflicts[*address] = fields[0];
  }
  return conflicts;
}

async::Task<error::Result<std::string>> list_sockets() {
  auto result = co_await child_process::run_command_with_timeout(
      child_process::CommandLine(build_lsof_or_netstat_command()), 3s);
  // Covers a command that did not run to its end; one that ended with a failure is handled below.
  if (result.outcome != child_process::CommandResult::Outcome::completed)
    co_return std::unexpected(result.error);
  if (!result.status.success()) {
    // -1 stands in when the status has no exit code.
    error::Error failure("Command exited with " +
                         std::to_string(result.status.code().value_or(-1)));
    co_return std::unexpected(failure.context("Bound port discovery command failed"));
  }
  co_return std::move(result.output);
}

}  // namespace

async::Child::Command build_lsof_or_netstat_command() {
  // `-P` and `-n` keep ports and addresses numeric, which `conflict_of` needs for its comparison.
  // `+c0` keeps command names from being cut to the default width.
  return {.program = platform::resolve("/usr/sbin/lsof"), .arguments = {"-i", "-P", "-n", "+c0"}};
}

std::optional<ProcessNames> generate_bound_sockets_log(const error::Result<std::string>& listing,
                                                       const Addresses& failed) {
  if (!listing) {
    LOG_WARN("Failed to bind some ports").with("e", listing.error());
    return std::nullopt;
  }
  std::string text = "Failed to bind some ports. Ports potentially in conflict: ";
  // A set, so a program that holds several of the ports is returned once, and the names are
  // sorted.
  std::set<std::string> names;
  for (const auto& [address, command] : parse_lsof_output(*listing, failed)) {
    text += "[" + command + " -> " + address.to_text() + "], ";
    names.insert(command);
  }
  LOG_WARN("").with("out", text);
  return ProcessNames(names.begin(), names.end());
}

// Takes `failed` by value, because it is used after the wait for the listing.
async::Task<std::optional<ProcessNames>> log_bound_sockets(Addresses failed) {
  co_return generate_bound_sockets_log(co_await list_sockets(), failed);
}

}  // namespace bound_ports
