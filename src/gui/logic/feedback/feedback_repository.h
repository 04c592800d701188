#pragma once

#include <optional>
#include <string>

#include "feedback/feedback.h"
#include "feedback/trace_page.h"
#include "help_desk/ticket.h"
#include "ipc_manager/calls.h"

namespace feedback {

// Turns feedback into tickets of the help desk: uploads the logs if they are to be shared, and
// describes the device. What cannot be found out is left out, since people write when something
// does not work.
class FeedbackRepository {
 public:
  // The calls outlive it.
  explicit FeedbackRepository(const ipc_manager::DaemonCalls& calls) : calls_(calls) {}

  async::Task<Delivery> send_feedback(Feedback feedback);
  // A link that has led the user here from the browser may name what the next ticket belongs to.
  void handle_feedback_link(const std::string& link);

 private:
  using Fields = std::vector<help_desk::CustomField>;
  async::Task<Fields> describe_app(std::string locale, std::string colo, std::string loc);

  const ipc_manager::DaemonCalls& calls_;
  TraceRepository trace_;
  std::optional<std::string> correlation_id_;
};

}  // namespace feedback
