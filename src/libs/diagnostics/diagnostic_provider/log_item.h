// What diagnostics collect: entries for an archive that support staff read.

#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <variant>

#include "users/users.h"

namespace diagnostic_provider {

// A file and whose it must be. Whoever may write to its folder could put anything there, so only
// regular files are read; a link is refused unless the path is unchecked.
struct ReadPath {
  static ReadPath unchecked(std::string path) { return {std::move(path), std::nullopt, true}; }
  static ReadPath user_log(const users::User& user, const std::string& name) {
    return user_owned(user, user.qz_log_dir() + "/" + name);
  }
  static ReadPath user_owned(const users::User& user, std::string path) {
    return {std::move(path), user.uid, false};
  }
  static ReadPath root_owned(std::string path) {
    return {std::move(path), users::UserId{0}, false};
  }

  std::string path;
  std::optional<users::UserId> owner;
  bool follows_link = false;
};

enum class FileKind : std::uint8_t {
  Plain,              // as it is; a property list (".plist") in its text form
  LocalPolicy,        // what a managed policy file sets, without its credentials
  LocalPolicySource,  // its own text, without them
};

// Nothing is read before the archive is written, so that large logs never lie in memory.
struct FileToRead {
  ReadPath path;
  FileKind kind = FileKind::Plain;
  std::uint64_t most = largest_log;  // bytes; of a longer file the end is kept

  static constexpr std::uint64_t largest_log = 256 << 20;
};

struct LogItem;
using Directory = std::map<std::string, LogItem>;

struct LogItem : std::variant<std::string, FileToRead, Directory> {
  using variant::variant;
};

}  // namespace diagnostic_provider
