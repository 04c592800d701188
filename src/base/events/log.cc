/*
 * Builds an event while its log statement runs and delivers it when the statement ends. The
 * formatted message and the fields share one Fields object, made on first use, so a bare literal
 * needs none. The destructor hands everything to the subscriber, if there still is one.
 */
#include "events/log.h"

#include "events/subscriber.h"
#include "text/buffer.h"

namespace events::detail {

namespace {
// Lives on for what logs while the process ends.
const Fields& no_fields() {
  static const auto& none = *new Fields;
  return none;
}
}  // namespace

void EventDraft::format(std::string_view message, std::initializer_list<Value> arguments) {
  text::Buffer text;
  for (const Value& argument : arguments) {
    // Text has checked at compile time that there is a {} for each argument, so this finds one.
    auto place = message.find("{}");
    text += message.substr(0, place);
    argument.append_to(text);
    message.remove_prefix(place + 2);
  }
  text += message;
  message_ = fields().keep(text.view());
}

void EventDraft::add(std::string_view name, Value value) { fields().add(name, value); }

Fields& EventDraft::fields() {
  if (!fields_) fields_ = new (room_for_fields_.data()) Fields;
  return *fields_;
}

EventDraft::~EventDraft() {
  if (auto* listening = subscriber()) {
    listening->on_event({.site = site_,
                         .message = message_,
                         .fields = fields_ ? *fields_ : no_fields(),
                         .span = current_span(),
                         .time = async::wall_now()});
  }
  // Comes last, because the message and the fields may lie in it. Placement new leaves the
  // destructor to this call.
  if (fields_) fields_->~Fields();
}

}  // namespace events::detail
