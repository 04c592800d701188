#pragma once

#include <memory>

#include "async/notify.h"
#include "terminal/console.h"
#include "vayl_ipc/client.h"

namespace vayl_cli {

// From now on each broadcast is printed as it comes; as JSON it takes one line. The result is
// notified when the daemon is lost, or when nobody reads any more.
std::shared_ptr<async::Notify> listen(vayl_ipc::AsyncIpcClient& client, terminal::Console console,
                                      bool as_json);

}  // namespace vayl_cli
