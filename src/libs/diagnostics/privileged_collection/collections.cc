/*
 * Turns the state of the computer into tasks whose results become entries of the archive: output
 * of system commands, the registration's configuration, the database, crash reports, captures and
 * DNS logs. Each task goes into a Collections under the name it is reported by if it does not end.
 * Functions that block are run through async::blocking, so the coroutines that wait for them do
 * not hold up others. A configuration or database that cannot be read yields a text saying so as
 * its entry, so the other entries are unaffected. The DNS logs and captures have start functions
 * of their own, because the caller decides whether the requester may have them.
 */
#include "privileged_collection/collections.h"

#include <filesystem>
#include <set>

#include "async/blocking.h"
#include "bound_ports/bound_ports.h"
#include "captures/recent.h"
#include "diagnostic_provider/command_report.h"
#include "fs/status.h"
#include "managed_policy/redaction.h"
#include "paths/paths.h"
#include "privileged_collection/crash_reports.h"
#include "privileged_collection/firewall_rules.h"
#include "record/record.h"
#include "registration/registration_config.h"
#include "url/passwords.h"
#include "vayl_db/copy.h"
#include "vayl_db/dump.h"

namespace privileged_collection {

namespace {

using diagnostic_provider::Command;
using diagnostic_provider::FileToRead;
using diagnostic_provider::ReadPath;

// The registration's experience tests may carry passwords in their headers and bodies.
LogItem registration_config() {
  auto text = fs::read_to_string_nofollow(paths::system_reg_config_path());
  if (!text) return "Failed to read the registration's configuration: " + text.error().to_text();
  auto config = record::from_json<registration::RegistrationConfig>(*text);
  // Only a fixed sentence is returned, so that no piece of a file that could not be parsed, and so
  // not redacted, reaches the archive.
  if (!config) return "The registration's configuration is damaged.";  // the error would quote it
  if (config->dex_tests)
    for (dex::DexTestDefinition& test : *config->dex_tests) test = test.redacted();
  config->entra_properties.reset();
  // The redaction above works on single fields; this last pass goes over the whole JSON text and
  // so also reaches URLs in fields that are not named here.
  return url::without_passwords(record::to_json(*config, json::Layout::pretty)) + '\n';
}

LogItem database_file() {
  auto copy = vayl_db::copy(paths::vayl_db_path());
  return copy ? *std::move(copy) : "Failed to read database: " + copy.error().message();
}

LogItem database_dump() {
  auto dump = vayl_db::dump(paths::vayl_db_path());
  return dump ? *std::move(dump) : "Failed to read database: " + dump.error().message();
}

LogItem system_crash_reports() {
  Directory owners;
  // Without any report the folder "system" is left out instead of being added empty.
  if (Directory reports = crash_reports_of_system(); !reports.empty())
    owners["system"] = std::move(reports);
  return owners;
}

// A profile may hold the managed policy, with its credentials.
async::Task<LogItem> configuration_profiles(async::Duration limit) {
  auto report = co_await diagnostic_provider::run(
      {"/usr/bin/profiles", {"show", "-type", "configuration"}}, limit);
  // The redaction must come before to_text(), which puts the output into the text of the entry.
  report.result.output = managed_policy::redact_profile_listing(report.result.output);
  co_return report.to_text();
}

async::Task<LogItem> local_file(std::string path) {
  // Only the path is handed on here; the content is read when the entry is written to the archive.
  co_return FileToRead{ReadPath::root_owned(std::move(path))};
}

template <class F>
async::Task<LogItem> read(F function) {
  co_return co_await async::blocking(std::move(function));
}

// Shares the room out in the order of the list. A capture that does not fit leaves the room as it
// is, so a smaller one after it may still fit: with room for 50, sizes 30, 25 and 10 give the
// first and the third, and a note for the second.
Directory entries_of(const std::vector<captures::RecentCapture>& recent, std::uint64_t room) {
  Directory entries;
  for (const auto& [name, path] : recent) {
    const auto file = fs::open_nofollow(path);
    const auto status = file ? fs::status_of(*file) : std::unexpected(file.error());
    // A capture that cannot be opened is passed over without a note.
    if (!status) continue;
    if (status->size > room) {
      entries[name + ".txt"] = "This capture is too large for the archive.\n";
      continue;
    }
    room -= status->size;
    // The owner comes from the opened file, and the path is read as that user's. No limit is
    // needed for the size, which has been taken from the room already.
    entries[name] = FileToRead{{path, users::UserId{status->owner}}, {}, fs::unlimited};
  }
  return entries;
}

// The traces and checks are small, and so come before the packets.
async::Task<Directory> captures_of(Scope scope) {
  using captures::CaptureFormat;
  std::vector<captures::RecentCapture> all;
  for (const CaptureFormat& format :
       {CaptureFormat::traceroute(), CaptureFormat::connectivity_checks(), CaptureFormat::pcap()}) {
    // A format whose captures cannot be listed adds none, and the other formats go on.
    if (auto recent = co_await captures::recent_captures(format, scope.user))
      std::ranges::move(*recent, std::back_inserter(all));
  }
  // The lambda holds copies, since it runs on another thread and may outlast this coroutine when
  // the collection is given up.
  co_return co_await async::blocking([=] { return entries_of(all, scope.largest_captures); });
}

}  // namespace

Collections start_collections(async::Duration limit) {
  Collections collections;
  auto start_command = [&](const char* entry, Command command) {
    // The limit applies to the command itself. The reads started further down have none, and are
    // given up only by whoever waits for the Collections.
    collections.start(entry, read_command_output(std::move(command), limit));
  };
  collect_firewall_rules(collections, limit);
  start_command("bound-dns-ports.txt",
                {"/usr/sbin/lsof", bound_ports::build_lsof_or_netstat_command().arguments});
  start_command("dhcp-lease-plists.txt", {"/usr/sbin/ipconfig", {"getpacket"}});
  start_command("network-extension-config.txt", {"/usr/sbin/scutil", {"--nc", "list"}});
  start_command("wdutil-info.txt", {"/usr/bin/wdutil", {"info"}});
  collections.start("configuration-profiles.txt", configuration_profiles(limit));
  collections.start("crash-reports", read(system_crash_reports));
  collections.start("conf-active.json", read(registration_config));
  collections.start("vayl.db", read(database_file));
  collections.start("vayl-db.txt", read(database_dump));
  return collections;
}

void start_dns_logs(Collections& collections) {
  for (const auto& [name, path] : paths::all_app_log_paths()) {
    std::error_code missing;
    // The comparison by prefix also takes paths that continue the DNS log's own path. With the
    // error code, a path that cannot be examined counts as missing instead of throwing.
    if (path.starts_with(paths::app_dns_log_path()) && std::filesystem::exists(path, missing))
      collections.start(name, local_file(path));
  }
}

void start_captures(Collections& collections, Scope scope) {
  collections.start_several("the captures", captures_of(scope));
}

void handle_duplicate_sanitized_usernames(std::vector<users::User>& users) {
  std::set<std::string> seen = {"system"};  // the folder of the system's crash reports
  for (users::User& user : users) {
    // The first account keeps its name and later ones get their id: "jdoe" with 501 and "jdoe"
    // with 502 become "jdoe" and "jdoe-502". An account called "system" with 505 becomes
    // "system-505", as that name is taken from the start.
    if (!seen.insert(user.sanitized_name).second) user.sanitized_name += '-' + user.uid.to_text();
  }
}

}  // namespace privileged_collection
