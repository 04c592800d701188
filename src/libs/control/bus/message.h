// The envelope in which messages of all types travel. Actors see none of this.

#pragma once

#include <concepts>
#include <memory>
#include <optional>
#include <typeinfo>

#include "async/oneshot.h"
#include "async/time.h"
#include "bus/names.h"
#include "error/error.h"

namespace bus {

template <class M>
concept Update = std::same_as<decltype(M::kind), const ActorUpdateName>;
template <class M>
concept Command = std::same_as<decltype(M::kind), const ActorCommand>;
template <class M>
concept Request = std::same_as<decltype(M::kind), const ActorRequest>;

namespace detail {

enum class Category : std::uint8_t { update, command, request };

// A value of any of the three enumerations of kinds.
class Kind {
 public:
  Kind(ActorUpdateName kind) : category_(Category::update), name_(to_text(kind)) {}
  Kind(ActorCommand kind)
      : category_(Category::command), name_(to_text(kind)), target_(target_of(kind)) {}
  Kind(ActorRequest kind)
      : category_(Category::request), name_(to_text(kind)), target_(target_of(kind)) {}

  Category category() const { return category_; }
  std::string_view name() const { return name_; }
  std::optional<ActorName> target() const { return target_; }  // updates have none

 private:
  Category category_;
  std::string_view name_;
  std::optional<ActorName> target_;
};

// Points to the `Answer` of the request; null when that is void.
using AnyAnswer = error::Result<std::shared_ptr<void>>;

struct Message {
  Kind kind;
  const std::type_info* type;
  std::shared_ptr<void> payload;  // an update's is shared by all who get it
  std::optional<async::OneshotSender<AnyAnswer>> reply;
};

template <class M>
Message wrap(M message) {
  return {M::kind, &typeid(M), std::make_shared<M>(std::move(message)), std::nullopt};
}

}  // namespace detail
}  // namespace bus
