// Records by the number of their type, for those who only have that.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "api_wire/handles.h"
#include "app_bridge/handle_pool.h"

namespace app_bridge {

// An id that is not in use is told in the log, and changes nothing.
bool add_reference(api_wire::HandleType type, HandleId id);
bool drop_reference(api_wire::HandleType type, HandleId id);

// As JSON; empty if there is no such record, or if it has no such form.
std::string read_record(api_wire::HandleType type, HandleId id);
HandleId new_record(api_wire::HandleType type, std::string_view json);  // 0: it does not read

std::int32_t live_records();  // of all types

}  // namespace app_bridge
