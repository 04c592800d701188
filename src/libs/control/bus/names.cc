/*
 * Maps the enumerators of names.h to their texts and, for commands and requests, to the actor that
 * receives them. Each function defines the macro for one sort of row and then includes names.inc,
 * so that the rows become the cases of its switch.
 */
#include "bus/names.h"

#include <utility>

namespace bus {

std::string_view to_text(ActorName name) {
  switch (name) {
#define ACTOR(Name, text) \
  case ActorName::Name:   \
    return text;
#include "bus/names.inc"
  }
  // TestBus casts 0xff to an ActorName, which matches no case and ends up here.
  return "stand_in";  // tests listen under a name that no actor has
}

std::string_view to_text(ActorUpdateName kind) {
  switch (kind) {
#define UPDATE(Name, text)    \
  case ActorUpdateName::Name: \
    return text;
#include "bus/names.inc"
  }
  // Unlike an ActorName, a kind must be one of its enumerators: any other value makes this
  // undefined behaviour.
  std::unreachable();
}

std::string_view to_text(ActorCommand kind) {
  switch (kind) {
#define COMMAND(Name, text, Target) \
  case ActorCommand::Name:          \
    return text;
#include "bus/names.inc"
  }
  std::unreachable();
}

std::string_view to_text(ActorRequest kind) {
  switch (kind) {
#define REQUEST(Name, text, Target) \
  case ActorRequest::Name:          \
    return text;
#include "bus/names.inc"
  }
  std::unreachable();
}

ActorName target_of(ActorCommand kind) {
  switch (kind) {
#define COMMAND(Name, text, Target) \
  case ActorCommand::Name:          \
    return ActorName::Target;
#include "bus/names.inc"
  }
  std::unreachable();
}

ActorName target_of(ActorRequest kind) {
  switch (kind) {
#define REQUEST(Name, text, Target) \
  case ActorRequest::Name:          \
    return ActorName::Target;
#include "bus/names.inc"
  }
  std::unreachable();
}

}  // namespace bus
