// Any text must read into a record or an error without harm, and what was read must survive being
// written. The record has a field of every troublesome kind.

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <memory>
#include <set>

#include "json/value.h"
#include "record/describe.h"

namespace {

enum class Mode { On, Off };
ENUMERATION(Mode);
DESCRIBE_ENUMERATION(Mode) {
  enumeration.value<Mode::On>("on").also("true");
  enumeration.value<Mode::Off>("off");
}

// Holds itself, so the text decides how deep reading recurses. The reader's recursion limit turns
// nesting that is too deep into an error.
struct Tree {
  std::vector<Tree> children;
  RECORD(Tree);
};
DESCRIBE_RECORD(Tree) { record.field("children", children).or_default().key("c"); }

struct Single {};
struct Delayed {
  std::optional<std::chrono::seconds> delay;
  RECORD(Delayed);
};
DESCRIBE_RECORD(Delayed) { record.field("delay", delay); }
struct Named {
  std::string name;
};

struct Config : std::variant<Single, Delayed, Named> {
  using variant::variant;
  UNION(Config);
};
DESCRIBE_UNION(Config) {
  choice.tagged_by("type");
  choice.variant<Single>("single");
  choice.variant<Delayed>("delayed");
  choice.untagged<Named>(&Named::name);
}

// Event and Split hold the same alternatives and differ in how their descriptions tell them apart:
// Event by a tag under "kind", Split without one.
struct Event : std::variant<Single, Named, Delayed> {
  using variant::variant;
  UNION(Event);
};
DESCRIBE_UNION(Event) {
  choice.tagged_by("kind", "data");
  choice.variant<Single>("single").or_any_other();
  choice.variant<Named>("named", &Named::name);
  choice.variant<Delayed>("delayed");
}

struct Split : std::variant<Single, Named, Delayed> {
  using variant::variant;
  UNION(Split);
};
DESCRIBE_UNION(Split) {
  choice.variant<Single>("all");
  choice.variant<Named>("exclude", &Named::name);
  choice.variant<Delayed>("include");
}

// A second form of the field texts: a list of numbers such as [7,-3] becomes "7" and "-3". It is
// written as texts, so the second reading takes the usual way.
std::vector<std::string> from_numbers(std::vector<int> numbers) {
  std::vector<std::string> texts;
  texts.reserve(numbers.size());
  for (int number : numbers) texts.push_back(std::to_string(number));
  return texts;
}

std::uint64_t to_number(const std::uint8_t& byte) { return byte; }
// Drops the higher bits: 300 is read as 44. The comparison starts from the narrowed value, and
// since 44 is written and read as 44, the round trip holds.
std::uint8_t to_byte(std::uint64_t number) { return static_cast<std::uint8_t>(number); }

// A flattened record without a required key would read as set once it is left out.
struct Stamp {
  std::string stamp;
  std::optional<int> version;
  RECORD(Stamp);
};
DESCRIBE_RECORD(Stamp) {
  record.field("stamp", stamp);
  record.field("version", version);
}

struct Everything {
  std::optional<Mode> mode;
  std::map<Mode, std::pair<double, std::optional<std::string>>> modes;
  std::set<std::string> names;
  std::vector<std::string> texts;
  std::optional<std::uint8_t> byte;
  Tree tree;
  Config config = Single();
  std::optional<Event> event;
  std::optional<Split> split;
  std::optional<Stamp> stamp;
  std::shared_ptr<const std::string> shared;
  std::chrono::nanoseconds duration{};
  std::optional<std::chrono::sys_time<std::chrono::nanoseconds>> time;
  std::optional<bool> lenient;
  std::map<std::string, json::Value> other;
  RECORD(Everything);
};
DESCRIBE_RECORD(Everything) {
  record.field("mode", mode).also("m");
  record.field("modes", modes).or_default();
  record.field("names", names).or_default();
  record.field("texts", texts).or_from(from_numbers).or_default();
  record.field("byte", byte).as(to_number, to_byte);
  record.field("tree", tree).or_default();
  record.field("config", config).or_default();
  // The flattened fields share the members that no other field has taken, and are served in this
  // order. The field other comes last and sees just what the three before it have left.
  record.field("event", event).flattened();
  record.field("split", split).flattened();
  record.field("stamp", stamp).flattened();
  // Null leaves the pointer empty. Comparing looks at the text behind the pointer, so the copy
  // that is read again counts as equal.
  record.field("shared", shared).nullable().secret();
  record.field("duration", duration).or_default();
  record.field("time", time);
  record.field("lenient", lenient).lenient();
  record.field("other", other).flattened().never_written();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
  std::string_view text(data, size);
  auto read = record::from_json<Everything>(text);
  // A value that was parsed before holds each key once, so that it may read where the text does
  // not.
  auto value = json::Value::parse(text);
  auto read_from_value =
      value ? record::from_value<Everything>(*value) : std::unexpected(value.error());
  if (!read) return 0;
  // Text that reads directly must also read by way of a parsed value. The reverse need not hold,
  // which is why a failed direct reading ends the run above without looking at the other.
  if (!read_from_value) std::abort();
  std::string written = record::to_json(*read, json::Layout::pretty);
  auto again = record::from_json<Everything>(written);
  // This field is never written, so it comes back empty and has to be filled in before comparing.
  if (again) again->other = read->other;
  if (!again || !(*again == *read)) {
    std::fprintf(stderr, "%s\nbecame %s\n", record::to_debug(*read).c_str(),
                 again ? record::to_debug(*again).c_str() : again.error().to_text().c_str());
    std::abort();
  }
  return 0;
}
