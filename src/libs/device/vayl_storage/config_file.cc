#include "vayl_storage/config_file.h"

#include <zlib.h>

#include "fs/atomic_write.h"
#include "fs/file.h"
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

bool is_damaged(std::string_view text) {
  const auto end = text.rfind(checksum_key);
  return end != text.npos && text.substr(end) != checksum_of(text.substr(0, end));
}

}  // namespace

Result<RegistrationConfig> read_config_file() {
  auto text = fs::read_to_string_nofollow(paths::system_reg_config_path());
  if (!text) return fail(ConfigFileMissing, text.error());
  auto config = record::from_json<RegistrationConfig>(*text);
  if (!config) return fail(ConfigFileCorrupted, config.error());
  if (is_damaged(*text)) return fail(ConfigFileCorrupted, "the checksum is wrong");
  return *std::move(config);
}

Result<> write_config_file(const RegistrationConfig& config) {
  auto text = record::try_to_json(config);
  if (!text) return fail(Json, text.error());
  text->pop_back();  // the closing brace
  auto written = fs::atomic_write_with(paths::system_reg_config_path(), *text + checksum_of(*text));
  if (!written) return fail(Io, written.error());
  return {};
}

}  // namespace vayl_storage
