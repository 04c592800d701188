#pragma once

#include <functional>

#include "async/task.h"
#include "vayl_ipc/ipc_error.h"

namespace setting_lists {

using Request = std::function<async::Task<vayl_ipc::IpcResult<>>()>;

// Puts one entry of the daemon's in the place of another: the new one comes before the old one
// goes, so that no failure loses it. When the old one stays, the new one is taken out again.
async::Task<vayl_ipc::IpcResult<>> exchange(Request add_new, Request remove_old,
                                            Request remove_new);

}  // namespace setting_lists
