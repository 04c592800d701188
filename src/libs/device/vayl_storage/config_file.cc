/*
 * Reads and writes the active registration's config as JSON whose last member is a CRC-32 of the
 * text before it. Writing cuts off the closing brace, appends the checksum member and hands the
 * whole to one atomic write; reading parses first and compares the checksum afterwards. The
 * deletion mark goes through the same reader: it is normally the config file itself, renamed, so
 * it still tells which registration it stands for.
 */
#include "vayl_storage/config_file.h"

#include <zlib.h>

#include <cstdio>

#include "fs/atomic_write.h"
#include "fs/file.h"
#include "fs/remove.h"
#include "paths/paths.h"
#include "text/bytes.h"

namespace vayl_storage {

using registration::RegistrationConfig;
using enum StorageError::Kind;

namespace {

constexpr std::string_view checksum_key = R"(,"checksum":)";

// The last member of the JSON object that begins with `members`.
std::string checksum_of(std::string_view members) {
  const auto bytes = text::bytes_of(members);
  return std::string(checksum_key) + std::to_string(crc32_z(0, bytes.data(), bytes.size())) + "}";
}

// A text without the key passes. The search runs from the end, so the same characters in an
// earlier member do no harm; but one more byte after the final brace, even a newline, counts as
// damage.
bool is_damaged(std::string_view text) {
  const auto end = text.rfind(checksum_key);
  return end != text.npos && text.substr(end) != checksum_of(text.substr(0, end));
}

std::string deletion_mark() { return paths::system_reg_config_path() + ".deleted"; }

Result<RegistrationConfig> read(const std::string& path) {
  auto text = fs::read_to_string_nofollow(path);
  if (!text) return fail(ConfigFileMissing, text.error());
  auto config = record::from_json<RegistrationConfig>(*text);
  if (!config) return fail(ConfigFileCorrupted, config.error());
  if (is_damaged(*text)) return fail(ConfigFileCorrupted, "the checksum is wrong");
  return *std::move(config);
}

}  // namespace

Result<RegistrationConfig> read_config_file() { return read(paths::system_reg_config_path()); }

Result<> write_config_file(const RegistrationConfig& config) {
  auto text = record::try_to_json(config);
  if (!text) return fail(Json, text.error());
  text->pop_back();  // the closing brace
  auto written = fs::atomic_write_with(paths::system_reg_config_path(), *text + checksum_of(*text));
  if (!written) return fail(Io, written.error());
  return {};
}

// Renamed, since the disk may be full.
Result<> mark_unread_as_deleted() {
  const std::string mark = deletion_mark();
  if (std::rename(paths::system_reg_config_path().c_str(), mark.c_str()) == 0) return {};
  // With no config to rename, an empty file is the mark: read() calls it corrupted rather than
  // missing, so it matches whatever id is asked for.
  if (auto written = fs::atomic_write_with(mark, ""); !written) return fail(Io, written.error());
  return {};
}

bool has_deletion_mark() {
  const auto deleted = read(deletion_mark());
  return deleted || deleted.error().kind != ConfigFileMissing;
}

bool is_marked_as_deleted(const identifiers::RegistrationId& id) {
  const auto deleted = read(deletion_mark());
  return deleted ? deleted->registration_id == id : deleted.error().kind != ConfigFileMissing;
}

void remove_deletion_mark() { std::ignore = fs::remove_file_nofollow(deletion_mark()); }

}  // namespace vayl_storage
