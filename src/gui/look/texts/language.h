#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

namespace texts {

// A language that the app can speak, as the generator writes it down.
struct Language {
  std::string_view name;  // "de", "zh_TW"; ICU knows the formats of numbers and dates by it

  // Returns the number of the form of a plural message that goes with `count`.
  std::size_t (*plural_form)(std::uint64_t count);

  // One text for each message, in the order of the messages; an empty one is not translated. The
  // forms of a plural message follow each other with a null character between them. There are no
  // texts at all as long as nobody has translated the app into the language.
  std::span<const std::string_view> texts;
};

// In the order in which they are offered. English is the first and has every text.
std::span<const Language> languages();

// The best of `offered` for a user with these preferences, the dearest first: "de", "pt-BR",
// "zh_Hant_TW", "de_DE.UTF-8". The first offered one when none fits.
const Language& choose_language(std::span<const std::string> preferences,
                                std::span<const Language> offered);

}  // namespace texts
