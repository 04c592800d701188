/*
 * Keeps the user's DNS settings in a JSON file while the daemon's are in force, and puts them back
 * from it after a crash. Reading checks the file's owner and mode before its content is parsed. A
 * restore deletes the file only after applying it, so a failed one leaves it for the next try.
 */
#include "system_dns/lock_file.h"

#include <sys/stat.h>

#include <filesystem>

#include "error/try.h"
#include "events/log.h"
#include "fs/atomic_write.h"
#include "fs/file.h"
#include "fs/remove.h"
#include "network_info/own_service.h"
#include "paths/paths.h"

namespace system_dns {

namespace {

constexpr const char* lock_file_name = ".vayl_dns.lock";

error::Result<std::string> restore_dns_from_file() {
  // Either TRY returns before remove_backup(), so a failed restore can be repeated.
  std::string outcome = TRY(TRY(read_backup()).apply());
  remove_backup();
  return outcome;
}

}  // namespace

std::string lock_file_path() { return paths::app_data_path() + "/" + lock_file_name; }

bool dns_lock_file_exists() {
  struct stat status{};
  // lstat() looks at a link itself, so a link never counts as a regular file here.
  return lstat(lock_file_path().c_str(), &status) == 0 && S_ISREG(status.st_mode);
}

error::Result<network_info::RestoreDNS> read_backup() {
  fs::File file = TRY(fs::open_nofollow(lock_file_path()));
  struct stat status{};
  // Checks the opened file, so what is checked is also what gets read. 033 covers writing and
  // executing by group and others: 0644 & 033 is 0, but 0664 & 033 is 020.
  if (fstat(file.descriptor(), &status) != 0 || status.st_uid != 0 || (status.st_mode & 033) != 0) {
    return std::unexpected(std::string(lock_file_name) + " permissions were tampered with");
  }
  auto bytes = TRY(file.read_to_end());
  std::string text(bytes.begin(), bytes.end());
  if (auto backup = record::from_json<network_info::RestoreDNS>(text)) return std::move(*backup);
  return std::unexpected("Failed to restore from " + std::string(lock_file_name) +
                         " (invalid formatting). Actual contents: " + text);
}

bool write_backup(const network_info::RestoreDNS& backup) {
  auto write = [text = record::to_json(backup)] {
    return fs::atomic_write_with(lock_file_path(), text, {.world_readable = true});
  };
  auto written = write();
  std::error_code ignored;
  // Only a folder in the way leads to a second try, after it has been moved aside. With other
  // errors the first result stands.
  if (!written && std::filesystem::is_directory(lock_file_path(), ignored) &&
      fs::put_aside(lock_file_path())) {
    written = write();
  }
  if (!written) LOG_WARN("Couldn't set {}", lock_file_name).with("error", written.error());
  return written.has_value();
}

void remove_backup() { std::ignore = fs::remove_file_nofollow(lock_file_path()); }

void restore_dns_after_crash() {
  if (!dns_lock_file_exists()) return;
  LOG_DEBUG("DNS lock file detected. Did the daemon not exit gracefully?");
  if (auto restored = restore_dns_from_file()) {
    LOG_DEBUG("Restored default DNS resolvers from DNS lock file: {}", *restored);
  } else {
    LOG_WARN("Failed to restore DNS settings from lock file.").with("error", restored.error());
  }
}

void clear_after_crash() {
  restore_dns_after_crash();
  // The rest may be there without a lock file: the extension makes none, and a full disk takes
  // none.
  std::ignore = network_info::destroy_service();
  for (const ip::Address& address : network_info::advertised_dns_targets) {
    if (address.is_v4()) std::ignore = network_info::unset_localhost_alias(address);
  }
}

}  // namespace system_dns
