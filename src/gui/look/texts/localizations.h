#pragma once

#include <cstddef>
#include <initializer_list>
#include <span>
#include <string>
#include <string_view>

#include "texts/text.h"
#include "timing/date_time.h"

namespace texts {

struct Language;

// Every text that the app shows, in one language. Each message of english.pot is a function with
// the name of its key, which takes what the message has placeholders for:
//
//   const auto& texts = texts::current();
//   title->setText(texts.homePage_status_connected());
//   detail->setText(texts.hopCount(path.hops.size()));
//   notice->setText(texts.connectionResumesAt(pause.end));
//
// Messages that a language lacks are shown in English. Copies are cheap and share the texts, which
// never change.
class QuorvaneLocalizations {
 public:
  explicit QuorvaneLocalizations(const Language& language) : language_(&language) {}

  std::string_view locale_name() const;  // "de", "zh_TW"
  bool is_right_to_left() const;

  // The number with exactly so many decimals, as this language writes it.
  Text format_decimal(int decimals, Number value) const;
  // 3:07 PM, or 15:07 if the user has chosen such a clock for the whole system. The times within
  // messages follow the language alone.
  Text format_time_of_day(timing::WallTime moment) const;

#include "texts/messages.inc"

 private:
  struct Placeholder {
    std::string_view name;
    std::string value;
  };

  Text text(std::size_t message) const;
  Text text(std::size_t message, std::initializer_list<Placeholder> placeholders) const;
  Text plural(std::size_t message, Integer count,
              std::initializer_list<Placeholder> placeholders) const;
  static std::string fill(std::string_view pattern,
                          std::initializer_list<Placeholder> placeholders);
  const Language& language_of(std::size_t message) const;

  std::string number(Number value) const;
  std::string date(timing::WallTime moment) const;             // 3/5/2026
  std::string date_with_month(timing::WallTime moment) const;  // Mar 5, 2026
  std::string time_of_day(timing::WallTime moment) const;      // 3:07 PM

  const Language* language_;
};

// The texts in the user's language. Belongs to the thread of the user interface, like all that it
// is shown on. English until the app has told what the user prefers.
const QuorvaneLocalizations& current();

// Takes the language that fits best to what the user prefers, the dearest first, as systems write
// it: "de", "pt-BR", "zh_Hant_TW". Texts that are already shown stay as they are.
void follow_preferences(std::span<const std::string> locales);

// For reports that support reads, whatever the language of the user is.
const QuorvaneLocalizations& english();

}  // namespace texts
