/*
 * Finds a property by name and yields a pointer into the map, valid only while that entry stays
 * and is not reassigned.
 */
#include "config_store/store.h"

namespace config_store {

const std::string* Dictionary::text(std::string_view property) const {
  auto found = find(property);
  return found == end() ? nullptr : std::get_if<std::string>(&found->second);
}

const Texts* Dictionary::texts(std::string_view property) const {
  auto found = find(property);
  return found == end() ? nullptr : std::get_if<Texts>(&found->second);
}

}  // namespace config_store
