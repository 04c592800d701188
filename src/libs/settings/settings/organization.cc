/*
 * Folds the ASCII letters of names to lower case on reading, so that names that were read compare
 * equal whatever their case.
 */
#include "settings/organization.h"

#include "text/ascii.h"
#include "text/quote.h"

namespace settings {

Organization Organization::from_form(std::string_view name) { return {text::to_lower(name)}; }

std::string Organization::to_debug() const {
  return "Organization { name: " + text::quoted(name) + " }";
}

bool Organization::operator==(std::string_view text) const {
  return text::equal_ignoring_case(name, text);
}

}  // namespace settings
