#include "privileged_collection/collections.h"

#include <filesystem>
#include <set>

#include "async/blocking.h"
#include "bound_ports/bound_ports.h"
#include "diagnostic_provider/command_report.h"
#include "fs/file.h"
#include "paths/paths.h"
#include "privileged_collection/crash_reports.h"
#include "privileged_collection/firewall_rules.h"
#include "registration/registration_config.h"
#include "text/indented.h"
#include "vayl_db/copy.h"
#include "vayl_db/dump.h"

namespace privileged_collection {

namespace {

using diagnostic_provider::Command;
using diagnostic_provider::FileToRead;
using diagnostic_provider::ReadPath;

constexpr std::uint64_t largest_user_log = 10 << 20;

// Its tests may carry passwords in their headers and bodies.
LogItem registration_config() {
  auto text = fs::read_to_string_nofollow(paths::system_reg_config_path());
  if (!text) return "Failed to read the registration's configuration: " + text.error().to_text();
  auto config = record::from_json<registration::RegistrationConfig>(*text);
  if (!config) return "The registration's configuration is damaged.";  // the error would quote it
  return text::indented(record::to_debug(*config)) + '\n';
}

LogItem database_file() {
  auto copy = vayl_db::copy(paths::vayl_db_path());
  return copy ? *std::move(copy) : "Failed to read database: " + copy.error().message();
}

LogItem database_dump() {
  auto dump = vayl_db::dump(paths::vayl_db_path());
  return dump ? *std::move(dump) : "Failed to read database: " + dump.error().message();
}

template <class F>
async::Task<LogItem> read(F function) {
  co_return co_await async::blocking(std::move(function));
}

struct UserLog {
  std::string entry;
  ReadPath path;
};

// Those that exist. Blocks, perhaps for long: homes may lie on a server.
std::vector<UserLog> find_user_logs(const std::vector<users::User>& users) {
  constexpr std::pair<const char*, const char*> kinds[] = {
      {"gui-log-", "application.log"}, {"gui-launcher-", "launcher.log"}, {"ipc-", "ipc.log"}};
  std::vector<UserLog> logs;
  for (const users::User& user : users) {
    for (auto [entry, name] : kinds) {
      ReadPath path = ReadPath::user_log(user, name);
      std::error_code missing;
      if (exists(std::filesystem::symlink_status(path.path, missing)))
        logs.push_back({entry + user.sanitized_name + ".log", std::move(path)});
    }
  }
  return logs;
}

async::Task<LogItem> explanation(std::string text) { co_return text; }

async::Task<LogItem> user_log(ReadPath path) {
  co_return FileToRead{std::move(path), {}, largest_user_log};
}

}  // namespace

async::Task<Collections> start_collections(std::vector<users::User> users, async::Duration limit) {
  Collections collections;
  auto start_command = [&](const char* entry, Command command) {
    collections.start(entry, read_command_output(std::move(command), limit));
  };
  collect_firewall_rules(collections, limit);
  start_command("bound-dns-ports.txt",
                {"/usr/sbin/lsof", bound_ports::build_lsof_or_netstat_command().arguments});
  start_command("configuration-profiles.txt",
                {"/usr/bin/profiles", {"show", "-type", "configuration"}});
  start_command("dhcp-lease-plists.txt", {"/usr/sbin/ipconfig", {"getpacket"}});
  start_command("network-extension-config.txt", {"/usr/sbin/scutil", {"--nc", "list"}});
  start_command("wdutil-info.txt", {"/usr/bin/wdutil", {"info"}});
  collections.start("crash-reports", read([users] { return collect_crash_reports(users); }));
  collections.start("conf-active.json", read(registration_config));
  collections.start("vayl.db", read(database_file));
  collections.start("vayl-db.txt", read(database_dump));
  auto logs =
      co_await async::timeout(limit, async::blocking([users] { return find_user_logs(users); }));
  if (!logs) {
    collections.start("user-logs.txt", explanation("The homes of the users have not answered.\n"));
    co_return collections;
  }
  for (UserLog& log : *logs) collections.start(log.entry, user_log(std::move(log.path)));
  co_return collections;
}

void handle_duplicate_sanitized_usernames(std::vector<users::User>& users) {
  std::set<std::string> seen = {"system"};  // the folder of the system's crash reports
  for (users::User& user : users) {
    if (!seen.insert(user.sanitized_name).second) user.sanitized_name += '-' + user.uid.to_text();
  }
}

}  // namespace privileged_collection
