/*
 * Hides ICU behind UTF-8 strings, locale names and plain values. Both decimal() functions go
 * through format() and differ only in the precision they ask for, while moment() has ICU build a
 * date format from a skeleton. ICU reports failures in an error code, which check() turns into an
 * exception.
 */
#include "texts/formats.h"

#include <unicode/datefmt.h>
#include <unicode/locid.h>
#include <unicode/numberformatter.h>
#include <unicode/timezone.h>

#include <memory>
#include <stdexcept>

namespace texts::formats {
namespace {

using icu::number::NumberFormatter;
using icu::number::Precision;

icu::Locale locale_of(std::string_view name) { return icu::Locale(std::string(name).c_str()); }

std::string utf8(const icu::UnicodeString& text) {
  std::string out;
  return text.toUTF8String(out);
}

// ICU brings its data along; only a broken installation lacks them.
void check(UErrorCode error) {
  if (U_FAILURE(error)) throw std::runtime_error(std::string("ICU: ") + u_errorName(error));
}

std::string format(std::string_view locale, double value, const Precision& precision) {
  UErrorCode error = U_ZERO_ERROR;
  const auto text = NumberFormatter::withLocale(locale_of(locale))
                        .precision(precision)
                        .roundingMode(UNUM_ROUND_HALFUP)
                        .formatDouble(value, error)
                        .toString(error);
  // One check covers both calls, since ICU's functions do nothing once the code they are given
  // holds a failure.
  check(error);
  return utf8(text);
}

}  // namespace

std::string decimal(std::string_view locale, double value) {
  return format(locale, value, Precision::maxFraction(3));
}

std::string decimal(std::string_view locale, double value, int decimals) {
  return format(locale, value, Precision::fixedFraction(decimals));
}

std::string moment(std::string_view locale, std::string_view skeleton, timing::WallTime moment) {
  UErrorCode error = U_ZERO_ERROR;
  const auto pattern = icu::UnicodeString::fromUTF8(std::string(skeleton));
  const std::unique_ptr<icu::DateFormat> format(
      icu::DateFormat::createInstanceForSkeleton(pattern, locale_of(locale), error));
  // Must come before the first use of the format, which cannot be relied on after a failure.
  check(error);
  // Asks the system for its zone on each call, as ICU's default zone is remembered from earlier.
  // The format takes ownership of the zone.
  format->adoptTimeZone(icu::TimeZone::detectHostTimeZone());
  icu::UnicodeString text;
  const auto since_1970 = moment.time_since_epoch();
  // ICU counts dates in milliseconds since 1970, as a double, whatever the tick of the clock is.
  format->format(std::chrono::duration<double, std::milli>(since_1970).count(), text);
  return utf8(text);
}

bool is_right_to_left(std::string_view locale) { return locale_of(locale).isRightToLeft(); }

}  // namespace texts::formats
