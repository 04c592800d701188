/*
 * Looks up keys in a policy dictionary and turns failures into warnings, so that the caller sees
 * just a value or none.
 */
#include "managed_policy/mdm_map.h"

#include "events/log.h"

namespace managed_policy {
namespace {

constexpr const char* log_target = "vayl_settings::raw_settings::mdm";

void warn(std::string_view key, std::string_view mismatch) {
  LOG_WARN_TO(log_target, "Couldn't deserialize {}: {}", key, mismatch);
}

}  // namespace

// Returns false for a missing key without a warning, and for an unusable one with it. The caller
// then discards whatever value holds.
bool MdmMap::read(std::string_view key, const record::Type& type, void* value) const {
  const plist::Value* entry = entries_->find(key);
  if (!entry) return false;
  if (const auto* unreadable = std::get_if<plist::Unreadable>(entry)) {
    warn(key, "the value is " + std::string(unreadable->reason));
    return false;
  }
  record::ReadError error;
  if (record::read(type, entry->view(), value, error)) return true;
  warn(key, error.message);
  return false;
}

// The result points into the dictionary nested in this one, so it depends on the same parsed file.
std::optional<MdmMap> MdmMap::get_map_warn(std::string_view key) const {
  const plist::Value* entry = entries_->find(key);
  if (!entry) return std::nullopt;
  if (const plist::Dictionary* entries = entry->as_dictionary()) return MdmMap(*entries);
  warn(key, "invalid type, expected struct MdmMap");
  return std::nullopt;
}

void MdmMap::warn_of_invalid_value(std::string_view key, std::string_view error) {
  LOG_WARN_TO(log_target, "Invalid value for {}: {}", key, error);
}

}  // namespace managed_policy
