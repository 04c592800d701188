/*
 * Finds the offered language that suits a user's preferences. Each preference is reduced by
 * parse() to a language and a country, spelt as in Language::name, and tried with the country
 * before it is tried without. Only then is the next preference looked at, so a dearer language
 * wins even if its country does not fit.
 */
#include "texts/language.h"

#include <algorithm>
#include <string>

#include "text/ascii.h"

namespace texts {
namespace {

struct Locale {
  std::string language;
  std::string country;  // may be empty
};

// Reads "pt-BR", "zh_Hant_TW" and "de_DE.UTF-8". A script does not matter.
Locale parse(std::string_view name) {
  name = name.substr(0, name.find_first_of(".@"));
  Locale locale;
  for (bool is_first = true; !name.empty(); is_first = false) {
    const auto end = std::min(name.find_first_of("-_"), name.size());
    const auto part = name.substr(0, end);
    if (is_first) locale.language = text::to_lower(part);
    // Only parts of two characters count as a country, so "Hant" in "zh_Hant_TW" is skipped and
    // "TW" is kept.
    if (!is_first && part.size() == 2) locale.country = text::to_upper(part);
    // After the last part there is no separator to remove, hence the limit.
    name.remove_prefix(std::min(end + 1, name.size()));
  }
  if (locale.language == "in") locale.language = "id";  // Indonesian, as older systems name it
  return locale;
}

}  // namespace

const Language& choose_language(std::span<const std::string> preferences,
                                std::span<const Language> offered) {
  const auto find = [&](std::string_view name) {
    return std::ranges::find_if(offered, [&](const Language& language) {
      return language.name == name && !language.texts.empty();
    });
  };
  for (const auto& preference : preferences) {
    const auto locale = parse(preference);
    // "de_DE" is tried first, then "de". Without a country the first name is "de_", and the second
    // decides.
    for (const auto& name : {locale.language + "_" + locale.country, locale.language})
      if (const auto found = find(name); found != offered.end()) return *found;
  }
  // Needs at least one offered language.
  return offered.front();
}

}  // namespace texts
