/*
 * Reduces a domain to the form in which spellings of the same name compare equal.
 */
#include "settings/domain_name.h"

#include "text/trim.h"
#include "text/unicode_case.h"

namespace settings {

std::string normalize_domain(std::string_view domain) {
  // Trimming comes first, since white space at the end would hide the dots from the loop.
  domain = text::trim(domain);
  while (domain.ends_with('.')) domain.remove_suffix(1);
  return text::to_lower_unicode(domain);
}

}  // namespace settings
