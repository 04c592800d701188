#pragma once

#include <functional>
#include <string>

#include "async/task.h"
#include "record/record.h"

namespace feedback {

// A user's message to the help desk. Its contents are personal, and stand in no log.
struct Feedback {
  std::string email;
  std::string subject;
  std::string body;
  std::string locale;  // the language: "pt"
  bool share_debug_info = false;
  bool operator==(const Feedback&) const = default;
};

enum class Delivery : std::uint8_t {
  sent,
  sent_without_logs,  // although they were to be shared
  refused,            // there was an answer, and it was not yes
  unreachable,        // it may pass as soon as there is a network
  forbidden,          // to devices in FedRAMP High mode
};
using Deliver = std::function<async::Task<Delivery>(Feedback feedback)>;

// The outcome that the person is told.
enum class Submission : std::uint8_t {
  sent,
  sent_without_logs,
  queued,  // and will be sent later
  failed,
  forbidden,
};
constexpr bool is_safe(Submission submission) {
  return submission != Submission::failed && submission != Submission::forbidden;
}

}  // namespace feedback
