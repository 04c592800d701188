#pragma once

#include "qlog/trace.h"
#include "qlog/values.h"

namespace json {
class Object;
class Value;
}  // namespace json

#define EVENT(type, space, record, name, importance) \
  namespace space {                                  \
  struct record;                                     \
  }
#include "qlog/events.inc"
#undef EVENT

namespace qlog {

enum class EventType : u8 {
#define EVENT(type, space, record, name, importance) type,
#include "qlog/events.inc"
#undef EVENT
};

// Also the levels of a log: each admits its own class and those before it.
enum class Importance : u8 { core, base, extra };

constexpr Importance importance_of(EventType type) {
  constexpr Importance classes[] = {
#define EVENT(type, space, record, name, importance) Importance::importance,
#include "qlog/events.inc"
#undef EVENT
  };
  return classes[static_cast<u8>(type)];
}

// Refers to one of the records that events.inc lists, which must outlive it.
class EventData {
 public:
#define EVENT(type, space, record, name, importance)            \
  EventData(const space::record& data [[clang::lifetimebound]]) \
      : record_(&data), type_(EventType::type) {}
#include "qlog/events.inc"
#undef EVENT

  EventType type() const { return type_; }

 private:
  friend class RecordBuffer;

  const void* record_;
  EventType type_;
};

struct Event {
  double time = 0;  // milliseconds since the trace began
  EventData data;
  const json::Object* extra_fields = nullptr;  // become members of the event itself
  Opt<Text> group_id{};
  Opt<TimeFormat> time_format{};
};

// An event that is in no schema.
struct JsonEvent {
  double time = 0;
  Text name;
  const json::Value& data;
};

}  // namespace qlog
