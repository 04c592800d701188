/*
 * Turns the number of a message into its text in one language. text() and plural() get the pattern
 * through language_of(), which falls back to English message by message, and fill() puts the
 * values in. An object holds only a pointer to its Language, which must outlive it. The language
 * in use is a single object behind current(), which follow_preferences() overwrites.
 */
#include "texts/localizations.h"

#include "platform/clock_format.h"
#include "texts/formats.h"
#include "texts/language.h"

namespace texts {
namespace {

// Drops `index` forms with their null characters from the front, then cuts at the next one: index
// 1 of "a\0b\0c" gives "b". With an index past the end, npos + 1 wraps to 0, nothing more is
// dropped and the last form is returned.
std::string_view nth_form(std::string_view forms, std::size_t index) {
  for (; index > 0; --index) forms.remove_prefix(forms.find('\0') + 1);
  return forms.substr(0, forms.find('\0'));
}

QuorvaneLocalizations& current_texts() {
  static QuorvaneLocalizations texts = english();
  return texts;
}

}  // namespace

std::string_view QuorvaneLocalizations::locale_name() const { return language_->name; }

bool QuorvaneLocalizations::is_right_to_left() const {
  return formats::is_right_to_left(language_->name);
}

Text QuorvaneLocalizations::format_decimal(int decimals, Number value) const {
  return formats::decimal(language_->name, value.value, decimals);
}

Text QuorvaneLocalizations::format_time_of_day(timing::WallTime moment) const {
  const auto has_24_hours = platform::has_24_hour_clock();
  // If the platform gives no answer, "j" leaves the choice between 12 and 24 hours to the locale;
  // "H" and "h" force one of them.
  const char* skeleton = !has_24_hours ? "jm" : *has_24_hours ? "Hm" : "hm";
  return formats::moment(language_->name, skeleton, moment);
}

// Returns the language rather than the text, because plural() must count by the rule of the
// language that is shown. Russian's rule puts 21 into the first form, which in English would read
// "1 hour".
const Language& QuorvaneLocalizations::language_of(std::size_t message) const {
  // The first test protects the second: an untranslated language has no element to look at.
  const bool is_translated = !language_->texts.empty() && !language_->texts[message].empty();
  return is_translated ? *language_ : languages().front();
}

Text QuorvaneLocalizations::text(std::size_t message) const {
  return std::string(language_of(message).texts[message]);
}

Text QuorvaneLocalizations::text(std::size_t message,
                                 std::initializer_list<Placeholder> placeholders) const {
  return fill(language_of(message).texts[message], placeholders);
}

Text QuorvaneLocalizations::plural(std::size_t message, Integer count,
                                   std::initializer_list<Placeholder> placeholders) const {
  const auto& language = language_of(message);
  const auto bits = static_cast<std::uint64_t>(count.value);
  // Negative counts take the form of their magnitude, so -1 goes with 1. The subtraction is
  // unsigned because the magnitude of the lowest std::int64_t does not fit into that type.
  const auto magnitude = count.value < 0 ? 0 - bits : bits;
  return fill(nth_form(language.texts[message], language.plural_form(magnitude)), placeholders);
}

// Values are inserted as they are: a network may well be named "{time}".
std::string QuorvaneLocalizations::fill(std::string_view pattern,
                                        std::initializer_list<Placeholder> placeholders) {
  std::string out;
  while (true) {
    const auto begin = pattern.find('{');
    // The pattern is used up from the front and values go straight to `out`, so braces within a
    // value are not looked at again. A name that no placeholder has leaves nothing behind.
    out += pattern.substr(0, begin);
    if (begin == std::string_view::npos) return out;
    const auto end = pattern.find('}', begin);
    const auto name = pattern.substr(begin + 1, end - begin - 1);
    for (const auto& placeholder : placeholders)
      if (placeholder.name == name) out += placeholder.value;
    pattern.remove_prefix(end + 1);
  }
}

std::string QuorvaneLocalizations::number(Number value) const {
  return formats::decimal(language_->name, value.value);
}

std::string QuorvaneLocalizations::date(timing::WallTime moment) const {
  return formats::moment(language_->name, "yMd", moment);
}

std::string QuorvaneLocalizations::date_with_month(timing::WallTime moment) const {
  return formats::moment(language_->name, "yMMMd", moment);
}

std::string QuorvaneLocalizations::time_of_day(timing::WallTime moment) const {
  return formats::moment(language_->name, "jm", moment);
}

const QuorvaneLocalizations& current() { return current_texts(); }

void follow_preferences(std::span<const std::string> locales) {
  // Assigns to the existing object, so references from current() stay valid and give texts in the
  // new language from now on.
  current_texts() = QuorvaneLocalizations(choose_language(locales, languages()));
}

const QuorvaneLocalizations& english() {
  static const QuorvaneLocalizations texts(languages().front());
  return texts;
}

}  // namespace texts
