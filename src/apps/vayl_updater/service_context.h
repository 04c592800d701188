#pragma once

#include "fs/file_watcher.h"
#include "supervision/shutdown.h"
#include "vayl_db/connection.h"

namespace vayl_updater {

// What the service lends to the handling of a request. The only task of this process uses it, so
// the database may block it.
struct ServiceContext {
  vayl_db::Connection database;
  fs::FileWatcher request_changes;
  supervision::ShutdownHandle& shutdown;
};

}  // namespace vayl_updater
