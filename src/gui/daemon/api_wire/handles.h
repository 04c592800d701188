#pragma once

#include <cstdint>

#include "api_wire/records.h"
#include "daemon_status/daemon_status.h"
#include "dex_commands/interface.h"
#include "identifiers/identifiers.h"
#include "managed_networks/alternate_network.h"
#include "network_info/network_info.h"
#include "registration/registration_info.h"
#include "settings/configuration_with_sources.h"
#include "settings/receivers.h"
#include "vayl_ipc/answers.h"

namespace api_wire {

// Only the library knows what these two are.
struct AsyncIpcClient;
struct MobileTransientSubscription;

// The numbers of the types in handles.inc.
enum class HandleType : std::int32_t {
#define HANDLE(name, type) name,
#include "api_wire/handles.inc"
#undef HANDLE
};

template <class T>
inline constexpr bool crosses_as_handle = false;
template <class T>
inline constexpr HandleType handle_type = {};

#define HANDLE(name, type)                              \
  template <>                                           \
  inline constexpr bool crosses_as_handle<type> = true; \
  template <>                                           \
  inline constexpr HandleType handle_type<type> = HandleType::name;
#include "api_wire/handles.inc"
#undef HANDLE

// How a record of this type is read from JSON and written; null for the two that are none.
const record::Type* json_type(HandleType type);
template <class T>
inline constexpr bool is_record = crosses_as_handle<T> && !std::is_same_v<T, AsyncIpcClient> &&
                                  !std::is_same_v<T, MobileTransientSubscription>;

}  // namespace api_wire
