/*
 * Converts between moments and RFC 3339 text. A `DateTime` keeps whole seconds in UTC, the
 * fraction after them and the offset of its zone, which is added back for output. `from_text`
 * passes one `Reader` through the helpers in the order of the text; they carry on after a fault,
 * and the result is judged once at the end. `write_log_time` takes a shorter way for log lines and
 * keeps the text of the latest second for each thread.
 */
#include "timing/date_time.h"

#include <algorithm>
#include <utility>

#include "text/number.h"

namespace timing {
namespace {

using namespace std::chrono;

// The years that four digits can write; the constructor from seconds clamps to them.
constexpr sys_seconds first_moment = sys_days(year(0) / January / 1);
constexpr sys_seconds last_moment = sys_days(year(10000) / January / 1) - seconds(1);

// The part of `time` after its last whole second. Never negative, also before 1970.
nanoseconds fraction_of(WallTime time) {
  // The remainder takes the sign of the time: -0.25 s leaves -0.25 s, which becomes 0.75 s, to go
  // with the whole second -1.
  nanoseconds part = time.time_since_epoch() % seconds(1);
  return part.count() < 0 ? part + seconds(1) : part;
}

// Fills from the right and pads with zeros: 7 in width 2 gives 07. `number` must not be negative,
// and digits beyond `width` are lost.
void write_digits(char* out, int width, long number) {
  while (width > 0) {
    out[--width] = static_cast<char>('0' + number % 10);
    number /= 10;
  }
}

// YYYY-MM-DDTHH:MM:SS
constexpr std::size_t date_and_time_size = 19;
void write_date_and_time(char* out, sys_seconds time) {
  auto day = floor<days>(time);
  year_month_day date(day);
  hh_mm_ss clock(time - day);
  std::ranges::copy(std::string_view("0000-00-00T00:00:00"), out);
  write_digits(out, 4, int{date.year()});
  write_digits(out + 5, 2, unsigned{date.month()});
  write_digits(out + 8, 2, unsigned{date.day()});
  write_digits(out + 11, 2, clock.hours().count());
  write_digits(out + 14, 2, clock.minutes().count());
  write_digits(out + 17, 2, clock.seconds().count());
}

// Reads a text of fixed layout from its start; after the first fault `good` stays false.
struct Reader {
  // Takes exactly `count` digits, or nothing at a fault. The size check catches a text that ends
  // early, whose remaining digits could still parse.
  int digits(std::size_t count, int most = 9999) {
    auto number = text::parse_natural(rest.substr(0, count));
    if (rest.size() < count || !number || std::cmp_greater(*number, most)) {
      good = false;
      return 0;
    }
    rest.remove_prefix(count);
    return static_cast<int>(*number);
  }

  bool skip(char c) {
    if (!rest.starts_with(c)) return false;
    rest.remove_prefix(1);
    return true;
  }

  void expect(char c) {
    if (!skip(c)) good = false;
  }

  std::string_view rest;
  bool good = true;
};

sys_days read_date(Reader& reader) {
  int year_number = reader.digits(4);
  reader.expect('-');
  auto month_number = static_cast<unsigned>(reader.digits(2));
  reader.expect('-');
  auto day_number = static_cast<unsigned>(reader.digits(2));
  year_month_day date{year(year_number), month(month_number), day(day_number)};
  // Catches month 13 or 30 February, which two digits can spell.
  if (!date.ok()) reader.good = false;
  return reader.good ? sys_days(date) : sys_days();
}

seconds read_clock(Reader& reader) {
  hours hour(reader.digits(2, 23));
  reader.expect(':');
  minutes minute(reader.digits(2, 59));
  reader.expect(':');
  return hour + minute + seconds(reader.digits(2, 60));  // a leap second is the next one
}

// Digits beyond nanoseconds are dropped.
nanoseconds read_fraction(Reader& reader) {
  if (!reader.skip('.')) return nanoseconds();
  std::size_t count = std::min(reader.rest.find_first_not_of("0123456789"), reader.rest.size());
  if (count == 0) reader.good = false;
  std::string digits(reader.rest.substr(0, count));
  // Pads or cuts to nine digits, so that the number counts nanoseconds: 5 becomes 500000000.
  digits.resize(9, '0');
  reader.rest.remove_prefix(count);
  return nanoseconds(std::stol(digits));
}

minutes read_offset(Reader& reader) {
  if (reader.skip('Z') || reader.skip('z')) return minutes();
  bool west = reader.skip('-');
  if (!west) reader.expect('+');
  hours hour(reader.digits(2, 23));
  reader.expect(':');
  minutes offset = hour + minutes(reader.digits(2, 59));
  // The sign applies to hours and minutes together: -01:30 is -90 minutes.
  return west ? -offset : offset;
}

}  // namespace

std::string_view to_text(SyntaxError) { return "invalid RFC 3339 date and time"; }

DateTime::DateTime(WallTime time) : seconds_(floor<seconds>(time)), fraction_(fraction_of(time)) {}

DateTime::DateTime(sys_seconds time) : seconds_(std::clamp(time, first_moment, last_moment)) {}

WallTime DateTime::time() const {
  // Seconds at or beyond the limits of WallTime are settled before the sum, which could overflow.
  if (seconds_ < ceil<seconds>(WallTime::min())) return WallTime::min();
  if (seconds_ >= floor<seconds>(WallTime::max())) return WallTime::max();
  return seconds_ + fraction_;
}

// The offset plays no part: 12:00+02:00 and 10:00Z on one day rank as equal.
std::strong_ordering DateTime::operator<=>(const DateTime& other) const {
  if (seconds_ != other.seconds_) return seconds_ <=> other.seconds_;
  return fraction_ <=> other.fraction_;
}

std::string DateTime::to_text() const {
  std::string text(date_and_time_size, '\0');
  write_date_and_time(text.data(), seconds_ + offset_);
  if (fraction_.count() != 0) {
    char digits[9];
    write_digits(digits, 9, fraction_.count());
    text += '.';
    // A fraction other than zero has a digit other than 0 to stop at; 250000000 is cut to .25.
    text.append(digits, std::string_view(digits, 9).find_last_not_of('0') + 1);
  }
  if (offset_.count() == 0) return text + 'Z';
  char zone[] = "+00:00";
  if (offset_.count() < 0) zone[0] = '-';
  write_digits(zone + 1, 2, abs(offset_).count() / 60);
  write_digits(zone + 4, 2, abs(offset_).count() % 60);
  return text + zone;
}

std::expected<DateTime, SyntaxError> DateTime::from_text(std::string_view text) {
  Reader reader{text};
  DateTime read;
  sys_seconds local = read_date(reader);
  if (!reader.skip('T')) reader.expect('t');
  local += read_clock(reader);
  read.fraction_ = read_fraction(reader);
  read.offset_ = read_offset(reader);
  // Local time less its offset is UTC: 12:00+05:30 is 06:30Z.
  read.seconds_ = local - read.offset_;
  if (!reader.good || !reader.rest.empty()) return std::unexpected(SyntaxError::not_a_date_time);
  return read;
}

void write_log_time(WallTime time, std::span<char, 24> out) {
  // Many lines come within a second.
  struct Second {
    WallTime begin;
    char text[25] = "1970-01-01T00:00:00.000Z";
  };
  // Each thread has its own, so no lock is needed. The initial text matches the initial `begin`,
  // the start of 1970.
  static thread_local constinit Second latest;
  // Also true when the clock has gone back. Only the first 19 characters are rewritten; the rest,
  // .000Z, stays.
  if (time < latest.begin || time - latest.begin >= seconds(1)) {
    latest.begin = floor<seconds>(time);
    write_date_and_time(latest.text, floor<seconds>(time));
  }
  std::ranges::copy_n(latest.text, 24, out.data());
  // From 0 to 999, since the cached second now contains `time`; 7 is written as 007.
  auto milliseconds_in = static_cast<std::uint32_t>((time - latest.begin) / milliseconds(1));
  out[20] = static_cast<char>('0' + milliseconds_in / 100);
  out[21] = static_cast<char>('0' + milliseconds_in / 10 % 10);
  out[22] = static_cast<char>('0' + milliseconds_in % 10);
}

}  // namespace timing
