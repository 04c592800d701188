/*
 * Translates a call of a Mac's tool by means of one table, which leads from the tool's path and an
 * argument to a small function. source_of() takes the rows from the top, and the function of the
 * first that fits builds a Program, a Lookup or a NoEquivalent; nothing is run or read here. The
 * order of rows therefore matters: a row without an argument takes every call of its tool, so the
 * special ones must stand above it.
 */
#include "mac_tools/mac_tools.h"

#include <algorithm>
#include <array>

#include "mac_tools/lookups.h"
#include "platform/paths.h"

namespace mac_tools {

namespace {

// A program that takes the same arguments as the Mac's tool.
template <const char* path>
Source same(const Arguments& arguments) {
  return Program{path, arguments};
}

// The script is a single argument of sh and needs no further quoting. The scripts below are fixed
// texts; no argument of a call gets into them.
Source shell(std::string script) { return Program{"/bin/sh", {"-c", std::move(script)}}; }

// These are named arrays because a string literal cannot be a template argument of same().
constexpr char date[] = "/usr/bin/date";
constexpr char dig[] = "/usr/bin/dig";
constexpr char curl[] = "/usr/bin/curl";
constexpr char hostname[] = "/usr/bin/hostname";
constexpr char ps[] = "/usr/bin/ps";
constexpr char traceroute[] = "/usr/bin/traceroute";
constexpr char traceroute6[] = "/usr/bin/traceroute6";
constexpr char uname[] = "/usr/bin/uname";

Source interfaces(const Arguments&) {
  return Program{"/sbin/ip", {"-details", "-statistics", "address"}};
}

Source all_routes(const Arguments&) {
  // Without -6, ip rule shows the rules of IPv4 only; without "table all", ip route shows only the
  // main table.
  return shell("/sbin/ip -4 rule; /sbin/ip -6 rule; /sbin/ip route show table all");
}

Source route_to_last_argument(const Arguments& arguments) {
  return Program{"/sbin/ip", {"route", "get", arguments.empty() ? "" : arguments.back()}};
}

Source release(const Arguments&) { return Program{"/usr/bin/cat", {"/etc/os-release"}}; }

Source packages(const Arguments&) {
  // The single quotes keep the shell from replacing ${Package} and ${Version}, which dpkg-query
  // fills in. It also turns the \n into the end of the line.
  return shell(
      "/usr/bin/cat /etc/os-release; echo; /usr/bin/dpkg-query --show --showformat '${Package} "
      "${Version}\\n'");
}

// In the form of the Mac's inventory.
Source packages_as_json(const Arguments&) {
  // JSON allows no comma behind the last element, so sed adds one to each line but the last: of
  // three packages, the first two get it.
  return shell(
      R"(echo '{"SPApplicationsDataType": ['; )"
      R"(/usr/bin/dpkg-query --show --showformat '{"_name": "${Package}", "version": "${Version}"}\n')"
      R"( | /usr/bin/sed '$!s/$/,/'; echo ']}')");
}

Source application_firewall(const Arguments&) {
  return Program{platform::resolve("/usr/libexec/ApplicationFirewall/socketfilterfw"),
                 {"--getglobalstate"}};
}

// The product's own processes write there.
Source system_log(const Arguments&) {
  // Only the end of the file, at most 5000000 bytes, which may begin in the middle of a line.
  return Program{"/usr/bin/tail", {"--bytes=5000000", platform::resolve("/var/log/system.log")}};
}

Source network_journal(const Arguments&) {
  // Several units widen the choice: an entry of any of the three is shown.
  return Program{"/usr/bin/journalctl",
                 {"--no-pager", "--utc", "--since=-3d", "--unit=NetworkManager",
                  "--unit=systemd-networkd", "--unit=systemd-resolved"}};
}

// As a template parameter, the reader becomes part of the function's type, and the result is a
// plain function as Row::source needs it. With a second parameter it would not fit the table.
template <std::string (*read)()>
Source store(const Arguments&) {
  return Lookup{"the configuration store", read};
}

template <std::string (*read)()>
Source extensions(const Arguments&) {
  return Lookup{"the state of system extensions and VPN configurations", read};
}

Source wifi(const Arguments&) {
  return Lookup{"the Wi-Fi networks of this computer", wifi_networks};
}

Source leases(const Arguments&) {
  return Lookup{"the leases of this computer's DHCP clients", dhcp_leases};
}

Source no_system_proxy(const Arguments&) {
  return NoEquivalent{"This system has no proxy settings that hold for all programs."};
}

Source no_profiles(const Arguments&) {
  return NoEquivalent{"This system has no configuration profiles."};
}

// The views refer to literals, which lets the whole table be constexpr.
struct Row {
  std::string_view tool;
  std::string_view argument;  // which a call must have; empty: any call
  Source (*source)(const Arguments& arguments);
};

// The first row that fits counts.
constexpr Row table[] = {
    {"/bin/date", "", same<date>},
    {"/bin/hostname", "", same<hostname>},
    {"/bin/launchctl", "dumpstate", extensions<system_extensions>},
    {"/bin/ps", "", same<ps>},
    {"/sbin/ifconfig", "", interfaces},
    {"/sbin/route", "get", route_to_last_argument},
    {"/usr/bin/curl", "", same<curl>},
    {"/usr/bin/dig", "", same<dig>},
    {"/usr/bin/log", R"(subsystem BEGINSWITH "com.quorvane")", system_log},
    {"/usr/bin/log", "", network_journal},
    {"/usr/bin/profiles", "", no_profiles},
    {"/usr/bin/sw_vers", "", release},
    {"/usr/bin/systemextensionsctl", "", extensions<system_extensions>},
    {"/usr/bin/uname", "", same<uname>},
    {"/usr/bin/wdutil", "", wifi},
    {"/usr/sbin/ipconfig", "", leases},
    {"/usr/sbin/netstat", "", all_routes},
    {"/usr/sbin/scutil", "--dns", store<resolver_keys>},
    {"/usr/sbin/scutil", "--nc", extensions<vpn_configurations>},
    {"/usr/sbin/scutil", "--nwi", store<address_keys>},
    {"/usr/sbin/scutil", "--proxy", no_system_proxy},
    {"/usr/sbin/scutil", "", store<all_keys>},
    {"/usr/sbin/system_profiler", "SPFirewallDataType", application_firewall},
    {"/usr/sbin/system_profiler", "SPSoftwareDataType", packages},
    {"/usr/sbin/system_profiler", "SPApplicationsDataType", packages_as_json},
    {"/usr/sbin/traceroute", "", same<traceroute>},
    {"/usr/sbin/traceroute6", "", same<traceroute6>},
};

}  // namespace

Source source_of(const std::string& tool, const Arguments& arguments) {
  for (const Row& row : table) {
    // The row's argument must equal a whole argument of the call, at any place. For scutil -d -v
    // --nwi the rows of --dns and --nc are passed over, and address_keys is taken. A call that
    // names two data types gets the one whose row stands higher.
    if (row.tool == tool &&
        (row.argument.empty() || std::ranges::find(arguments, row.argument) != arguments.end()))
      return row.source(arguments);
  }
  // The arguments go along unchanged.
  return Program{platform::resolve(tool), arguments};
}

}  // namespace mac_tools
