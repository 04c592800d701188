#include "events/log.h"

#include "events/subscriber.h"

namespace events::detail {

namespace {
// Lives on for what logs while the process ends.
const Fields& no_fields() {
  static const auto& none = *new Fields;
  return none;
}
}  // namespace

void EventDraft::format(std::string_view message, std::initializer_list<Value> arguments) {
  std::string text;
  for (const Value& argument : arguments) {
    auto place = message.find("{}");
    text += message.substr(0, place);
    argument.append_to(text);
    message.remove_prefix(place + 2);
  }
  text += message;
  if (!fields_) fields_ = new Fields;
  message_ = fields_->keep(text);
}

void EventDraft::add(std::string_view name, Value value) {
  if (!fields_) fields_ = new Fields;
  fields_->add(name, value);
}

EventDraft::~EventDraft() {
  if (auto* listening = subscriber()) {
    listening->on_event({site_, message_, fields_ ? *fields_ : no_fields(), current_span()});
  }
  delete fields_;
}

}  // namespace events::detail
