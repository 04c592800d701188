/*
 * Reads, writes and prints durations and clock times as JSON. Nanosecond values pass through a
 * plain struct of seconds and nanoseconds, whose record description checks the keys. On reading,
 * carry() first brings the nanoseconds below one second, and only then may in_nanoseconds() join
 * both into one signed 64-bit count. Values too large for that count are mostly clamped to its
 * maximum instead of refused. Durations in coarser units skip the struct and are plain integers.
 */
#include "record/times.h"

#include <chrono>
#include <limits>

#include "record/describe.h"
#include "timing/date_time.h"
#include "timing/duration.h"

namespace record {
namespace {

constexpr std::int64_t nanos_in_second = 1'000'000'000;
constexpr std::int64_t longest = std::numeric_limits<std::int64_t>::max();
constexpr std::uint64_t most_seconds = std::numeric_limits<std::uint64_t>::max();

// The written forms.
struct Duration {
  std::uint64_t secs = 0;
  std::uint32_t nanos = 0;
  RECORD(Duration);
};

struct SystemTime {
  std::uint64_t secs_since_epoch = 0;
  std::uint32_t nanos_since_epoch = 0;
  RECORD(SystemTime);
};

DESCRIBE_RECORD(Duration) {
  record.refuse_other_keys();
  record.field("secs", secs);
  record.field("nanos", nanos);
}

DESCRIBE_RECORD(SystemTime) {
  record.refuse_other_keys();
  record.field("secs_since_epoch", secs_since_epoch);
  record.field("nanos_since_epoch", nanos_since_epoch);
}

// Nanoseconds beyond a second carry into the seconds.
bool carry(std::uint64_t& seconds, std::uint32_t& nanos) {
  std::uint64_t carried = nanos / nanos_in_second;
  if (seconds > most_seconds - carried) return false;
  seconds += carried;
  nanos %= nanos_in_second;
  return true;
}

// Returns the longest duration if the value does not fit.
std::int64_t in_nanoseconds(std::uint64_t seconds, std::uint32_t nanos) {
  // The limit is 9'223'372'036 s. That last, partly usable second is given up whole, so the sum
  // below cannot overflow as long as carry() has run first.
  if (seconds >= std::uint64_t{longest / nanos_in_second}) return longest;
  return static_cast<std::int64_t>(seconds) * nanos_in_second + nanos;
}

}  // namespace

bool DurationType::read(Reader& reader, const json::Node& node, void* value) const {
  if (units_in_second() != nanos_in_second) {
    // No longer than nanoseconds can count, into which timers convert it.
    const std::uint64_t most = longest / (nanos_in_second / units_in_second());
    // For milliseconds the limit above is 9'223'372'036'854, so debug() can scale a count that was
    // read without overflow.
    std::uint64_t count = 0;
    if (!type_of<std::uint64_t>().read(reader, node, &count)) return false;
    set(value, static_cast<std::int64_t>(std::min(count, most)));
    return true;
  }
  Duration form;
  if (!type_of<Duration>().read(reader, node, &form)) return false;
  if (!carry(form.secs, form.nanos))
    return reader.fail("overflow deserializing Duration", node.after);
  set(value, in_nanoseconds(form.secs, form.nanos));
  return true;
}

void DurationType::write(json::Writer& writer, const void* value) const {
  std::int64_t positive = std::max<std::int64_t>(count(value), 0);
  if (units_in_second() != nanos_in_second) return writer.integer(positive);
  Duration form{.secs = static_cast<std::uint64_t>(positive / nanos_in_second),
                .nanos = static_cast<std::uint32_t>(positive % nanos_in_second)};
  // Written as the largest possible form, since it stands for anything longer. Its seconds exceed
  // the limit of in_nanoseconds(), so reading gives the maximum again.
  if (positive == longest) form = {.secs = most_seconds, .nanos = nanos_in_second - 1};
  type_of<Duration>().write(writer, &form);
}

void DurationType::debug(DebugText& text, const void* value) const {
  std::int64_t nanos = 0;
  std::int64_t units = count(value);
  // A count that was set in code may be too large to scale and then saturates. Negative values
  // keep their sign here, unlike in write().
  if (__builtin_mul_overflow(units, nanos_in_second / units_in_second(), &nanos)) {
    nanos = units < 0 ? -longest : longest;
  }
  text.value(timing::duration_text(std::chrono::nanoseconds(nanos)));
}

bool TimeType::read(Reader& reader, const json::Node& node, void* value) const {
  SystemTime form;
  if (!type_of<SystemTime>().read(reader, node, &form)) return false;
  // Seconds beyond the signed 64-bit range are an error; those from 9'223'372'036 up to there
  // become the latest time.
  if (!carry(form.secs_since_epoch, form.nanos_since_epoch) ||
      form.secs_since_epoch > std::uint64_t{longest}) {
    return reader.fail("overflow deserializing SystemTime", node.after);
  }
  // "Until the year 9999" must not cost its reader the rest of a file.
  set(value, in_nanoseconds(form.secs_since_epoch, form.nanos_since_epoch));
  return true;
}

void TimeType::write(json::Writer& writer, const void* value) const {
  // The latest time needs no special form: its 9'223'372'036 s and 854'775'807 ns are read back as
  // the same value.
  std::int64_t positive = std::max<std::int64_t>(nanoseconds(value), 0);
  SystemTime form{.secs_since_epoch = static_cast<std::uint64_t>(positive / nanos_in_second),
                  .nanos_since_epoch = static_cast<std::uint32_t>(positive % nanos_in_second)};
  type_of<SystemTime>().write(writer, &form);
}

void TimeType::debug(DebugText& text, const void* value) const {
  timing::WallTime time(std::chrono::nanoseconds(nanoseconds(value)));
  text.value(timing::DateTime(time).to_text());
}

}  // namespace record
