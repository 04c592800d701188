// Which events a log takes, by their targets, levels and spans.

#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "events/subscriber.h"

namespace logger {

// Admits events of this level and the more severe ones; nothing when it is not set ("off").
using LevelFilter = std::optional<events::Level>;
inline bool admits(LevelFilter filter, events::Level level) { return filter && level >= *filter; }

// One rule for events. Of the rules without a span whose targets an event's target begins with, the
// one with the longest counts, and of equal ones the last. A rule with a span, or with fields of
// one, also admits what happens inside such spans.
struct Directive {
  struct Field {
    std::string name;
    std::optional<std::string> value;  // as logs show it; any if not set
  };

  std::string target;  // of the event, or of the span
  bool for_spans = false;
  std::string span;  // any name if empty
  std::vector<Field> fields;
  LevelFilter level;

  std::string to_text() const;
};

class Filter {
 public:
  Filter() = default;  // admits nothing
  explicit Filter(std::vector<Directive> directives);

  // Directives with commas between them; those that make no sense are skipped.
  //   debug                    everything from this level on: trace, debug, info, warn, error, off
  //   dex=trace                a target; without a level, all of it
  //   dns_log[query{id=7}]=debug   inside spans of this target, name and field values
  static Filter parse(std::string_view text);

  bool empty() const { return directives_.empty(); }
  events::Interest interest(const events::CallSite& site) const;
  // `span` is the one around the event, or the span itself that is asked for.
  bool wants(const events::CallSite& site, const events::OpenSpan* span) const;

  std::string to_text() const;

 private:
  bool admits_by_target(const events::CallSite& site) const;

  std::vector<Directive> directives_;  // the longest targets first
};

// `otherwise` for all targets but those that would drown the rest.
Filter noisy_target_filter(events::Level otherwise);

}  // namespace logger
