#pragma once

#include <QObject>

#include "async/local_thread.h"

namespace desktop {

// Runs tasks on the thread of the windows, in Qt's own loop of events. Needs the application, and
// outlives everything that has tasks.
class TaskLoop {
 public:
  TaskLoop()
      : tasks_(runtime_, [this] {
          QMetaObject::invokeMethod(&context_, [this] { tasks_.poll(); }, Qt::QueuedConnection);
        }) {}

 private:
  async::Runtime runtime_{{.threads = 2}};
  QObject context_;  // what is still queued when it goes is not called
  async::LocalThread tasks_;
};

}  // namespace desktop
