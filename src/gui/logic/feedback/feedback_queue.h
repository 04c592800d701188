#pragma once

#include <optional>

#include "async/spawn.h"
#include "feedback/feedback.h"
#include "host/host.h"

namespace feedback {

// Feedback on its way to the help desk. The user's settings have it before it is sent, so that it
// outlives the app. What could not be sent is tried again every two minutes, and more seldom while
// the help desk stays out of reach.
class FeedbackQueue {
 public:
  // The storage outlives it.
  FeedbackQueue(host::LocalStorage& storage, Deliver deliver);

  // Stores the feedback and sends it. One at a time.
  async::Task<Submission> submit(Feedback feedback);
  // Stores it for later. False when that fails.
  bool add(const Feedback& feedback);

 private:
  struct Entry;

  std::vector<Entry> read() const;
  bool write(const std::vector<Entry>& entries);
  async::Task<> keep_flushing();
  async::Task<bool> flush();
  void settle(const Feedback& feedback, Delivery delivery);

  host::LocalStorage& storage_;
  Deliver deliver_;
  std::optional<Feedback> submitted_;  // while it is being sent for the first time
  async::TaskHandle<> flushing_;
};

}  // namespace feedback
