// The names of all actors and of all kinds of messages, which is all the bus knows about them. Each
// has a row in names.inc. A message is a struct beside the library that it belongs to, and names
// its kind:
//
//   struct NetworkInfoChanged {   // an update goes to every actor that handles it
//     static constexpr auto kind = bus::ActorUpdateName::NetworkInfoChanged;
//     NetworkInfo info;
//   };
//   struct ForceFetchRegistration {   // a command goes to the actor of its kind
//     static constexpr auto kind = bus::ActorCommand::Configuration;
//   };
//   struct GetNetworkInfo {   // so does a request, which gets one answer
//     static constexpr auto kind = bus::ActorRequest::GetNetworkInfo;
//     using Answer = NetworkInfo;   // may be void
//   };
//
// Several structs may be of one kind. The kind decides where a message goes and under which name it
// is measured; its type decides which handler gets it.

#pragma once

#include <cstdint>
#include <string_view>

namespace bus {

enum class ActorName : std::uint8_t {
#define ACTOR(Name, ...) Name,
#include "bus/names.inc"
};

enum class ActorUpdateName : std::uint8_t {
#define UPDATE(Name, ...) Name,
#include "bus/names.inc"
};

enum class ActorCommand : std::uint8_t {
#define COMMAND(Name, ...) Name,
#include "bus/names.inc"
};

enum class ActorRequest : std::uint8_t {
#define REQUEST(Name, ...) Name,
#include "bus/names.inc"
};

// The name in log lines and in the labels of statistics.
std::string_view to_text(ActorName name);
std::string_view to_text(ActorUpdateName kind);
std::string_view to_text(ActorCommand kind);
std::string_view to_text(ActorRequest kind);

ActorName target_of(ActorCommand kind);
ActorName target_of(ActorRequest kind);

}  // namespace bus
