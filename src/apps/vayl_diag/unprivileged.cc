#include "vayl_diag/unprivileged.h"

#include <fmt/chrono.h>
#include <fmt/format.h>

#include <filesystem>

#include "async/task_set.h"
#include "diagnostic_provider/command_report.h"
#include "diagnostic_provider/files.h"
#include "events/log.h"
#include "events/span.h"
#include "paths/paths.h"
#include "platform/paths.h"
#include "product/service_addresses.h"
#include "vayl_diag/installed_applications.h"
#include "vayl_diag/processes.h"

namespace vayl_diag {
namespace {

using namespace std::chrono_literals;
using async::Task;
using diagnostic_provider::Command;
using diagnostic_provider::FileKind;
using diagnostic_provider::FileToRead;
using diagnostic_provider::LogItem;
using diagnostic_provider::read_command_output;
using diagnostic_provider::ReadPath;

constexpr async::Duration traceroute_limit = 65s;

struct NamedCommand {
  const char* entry;
  Command command;
};

std::vector<NamedCommand> commands() {
  const auto text = [](std::string_view host) { return std::string(host); };
  const std::vector<std::string> last_days = {"show",    "--last",     "3d",  "--style",
                                              "compact", "--timezone", "UTC", "--predicate"};
  auto log = [&](std::vector<std::string> further) {
    std::vector<std::string> arguments = last_days;
    arguments.insert(arguments.end(), further.begin(), further.end());
    return Command{"/usr/bin/log", std::move(arguments)};
  };
  return {
      // How names resolve.
      {"scutil-dns.txt", {"/usr/sbin/scutil", {"--dns"}}},
      {"dig.txt",
       {"/usr/bin/dig",
        {"-t", "any", "-c", "any", text(product::web_host), text(product::os_vendor_web_host)}}},
      // The network.
      {"ifconfig.txt", {"/sbin/ifconfig", {"-vv"}}},
      {"scutil-networkinfo.txt", {"/usr/sbin/scutil", {"-d", "-v", "--nwi"}}},
      {"scutil-dump.txt", {"/usr/sbin/scutil", {}}},
      {"scutil-proxy.txt", {"/usr/sbin/scutil", {"--proxy"}}},
      {"vpn-configurations.txt", {"/usr/sbin/scutil", {"--nc", "list"}}},
      {"netstat.txt", {"/usr/sbin/netstat", {"-nr"}}},
      {"dhcp-lease.txt", {"/usr/sbin/ipconfig", {"getpacket"}}},
      {"captive-portal-hotspot-detect.txt",
       {"/usr/bin/curl",
        {"-v", "http://" + text(product::hotspot_detect_host) + "/hotspot-detect.html"}}},
      // The system and its programs.
      {"sw-vers.txt", {"/usr/bin/sw_vers", {}}},
      {"system-profile.txt",
       {"/usr/sbin/system_profiler", {"SPSoftwareDataType", "SPApplicationsDataType"}}},
      {"uname.txt", {"/usr/bin/uname", {"-a"}}},
      {"timezone.txt", {"/bin/date", {"+%z"}}},
      {"SPFirewallDataType.txt",
       {"/usr/sbin/system_profiler", {"SPFirewallDataType", "-detailLevel", "full", "-xml"}}},
      {"system-extension-diagnostics.txt", {"/usr/bin/systemextensionsctl", {"diagnose"}}},
      {"lauchd-dumpstate.txt", {"/bin/launchctl", {"dumpstate"}}},
      // The system's log of the client, and of its own network services.
      {"ne-oslog.txt", log({R"(subsystem BEGINSWITH "com.quorvane")", "--info", "--debug"})},
      {"ne-oslog-system.txt",
       log({R"(process == "nesessionmanager" OR process == "neagent" OR process == "sysextd" OR )"
            R"((process == "configd" AND subsystem != "com.apple.IPConfiguration" AND )"
            R"(subsystem != "com.apple.xpc"))"})},
  };
}

Entries files() {
  auto plain = [](const std::string& path) {
    return FileToRead{ReadPath::unchecked(platform::resolve(path))};
  };
  const std::string data = paths::app_data_path();
  Entries entries = {
      {"etc-hosts.txt", plain("/etc/hosts")},
      {"resolv.conf", plain("/etc/resolv.conf")},
      {"macos_preinstall.log", plain(data + "/preinstall.log")},
      {"macos_postinstall.log", plain(data + "/postinstall.log")},
      {"macos_install.log", plain("/var/log/install.log")},
      {"InstallHistory.plist", plain("/Library/Receipts/InstallHistory.plist")},
      {"xpc-launchd.log", plain("/private/var/log/com.apple.xpc.launchd/launchd.log")},
      {"installed_cert.pem", plain(data + "/installed_cert.pem")},
      {"vayl-dns-lock.json", plain(data + "/.vayl_dns.lock")},
      {"registration_cache.json", plain(paths::reg_cache_path())},
  };
  for (const auto& [name, path] : paths::all_app_log_paths()) {
    // Most logs were never full, and so have no older files.
    const bool is_rolled = std::ranges::count(name, '.') > 1;
    if (!is_rolled || std::filesystem::exists(path)) entries[name] = plain(path);
  }

  const std::pair<const char*, std::string> policies[] = {
      {"local_policy.redacted.txt", paths::mdm_path()},
      {"local_policy_override.redacted.txt", paths::mdm_path_override()}};
  for (const auto& [settings, path] : policies) {
    entries[settings] = FileToRead{ReadPath::unchecked(path), FileKind::LocalPolicy};
    entries[path.substr(path.rfind('/') + 1)] =
        FileToRead{ReadPath::unchecked(path), FileKind::LocalPolicySource};
  }
  return entries;
}

Command traceroute(const ip::Address& target) {
  return {target.is_v6() ? "/usr/sbin/traceroute6" : "/usr/sbin/traceroute",
          {"-I", "-w", "1", "-m", "20", target.to_text()}};
}

Task<LogItem> as_item(Task<std::string> text) { co_return co_await std::move(text); }

}  // namespace

Task<Entries> collect_unprivileged_information(CollectionPlan plan) {
  SPAN_INFO(span, "collect_unprivileged_information");
  async::TaskMap<std::string, LogItem> tasks;
  auto start = [&](const std::string& entry, Task<LogItem> task) {
    tasks.spawn(entry, entry, std::move(task));
  };

  if (plan.is_organization) start("hostname.txt", read_command_output({"/bin/hostname", {}}));
  for (auto& [entry, command] : commands()) start(entry, read_command_output(std::move(command)));
  start("processes.txt", as_item(processes()));
  start("installed_applications.txt", as_item(installed_applications()));
  start("route.txt", as_item(generate_route_info(std::move(plan.routes))));
  if (plan.edge) {
    start("traceroute.txt", read_command_output(traceroute(*plan.edge), traceroute_limit));
  }
  for (std::size_t n = 0; n < plan.outside_tunnel.size(); ++n) {
    start(fmt::format("traceroute-outside-tunnel-{}.txt", n),
          read_command_output(traceroute(plan.outside_tunnel[n]), traceroute_limit));
  }
  start("updater", read_directory(ReadPath::unchecked(paths::updater_data_dir()),
                                  {.max_file_size = 5 << 20, .max_files = 50, .max_depth = 8}));

  Entries entries = files();
  while (!tasks.empty()) {
    auto [entry, item] = co_await tasks.next();
    if (item) {
      entries[entry] = *std::move(item);
    } else {
      LOG_WARN("At least one of the collection commands panicked. Error: {}", item.error());
    }
  }
  entries["platform.txt"] = "macos";
  entries["date.txt"] = fmt::format("{:%a, %d %b %Y %H:%M:%S} +0000",
                                    std::chrono::floor<std::chrono::seconds>(async::wall_now()));
  co_return entries;
}

}  // namespace vayl_diag
