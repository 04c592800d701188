// The functions that are more than a request or a part of a record: functions.inc has their
// arguments. What one throws reaches the app as a panic.

#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "app_bridge/app.h"
#include "app_bridge/ipc_client.h"
#include "async/task.h"
#include "vayl_ipc/transient_update.h"

namespace app_bridge::functions {

using namespace api_wire;
using vayl_ipc::IpcResult;
template <class T = void>
using TextResult = std::expected<T, std::string>;

#define CALL(...)
#define TAKES(...)
#define SENDS(...)
#define GIVES(...)
#define PART(...)
#define GET(...)
#define SET(...)
#define FUNCTION(number, name, Result, ...) async::Task<Result> name(__VA_ARGS__);
#define SYNC(number, name, Result, ...) Result name(__VA_ARGS__);
#include "api_wire/functions.inc"

}  // namespace app_bridge::functions
