#pragma once

#include "async/spawn.h"
#include "feedback/ticket.h"
#include "host/host.h"

namespace feedback {

// Feedback that could not be sent. It waits in the user's settings, also while the app does not
// run, and is tried again every two minutes.
class FeedbackQueue {
 public:
  // The storage outlives it.
  FeedbackQueue(host::LocalStorage& storage, Deliver deliver);

  // False when it could not be stored.
  bool add(const Feedback& feedback);

 private:
  struct Entry;

  std::vector<Entry> read() const;
  bool write(const std::vector<Entry>& entries);
  async::Task<> keep_flushing();
  async::Task<> flush();

  host::LocalStorage& storage_;
  Deliver deliver_;
  async::TaskHandle<> flushing_;
};

}  // namespace feedback
