#pragma once

#include <string>

#include "feedback/feedback_queue.h"
#include "feedback/feedback_repository.h"
#include "repositories/repositories.h"
#include "sign_in/registration_logic.h"
#include "state/events.h"
#include "state/state.h"

namespace feedback {

// The help that the app offers to its user: its own form, the page of the user's organisation, or
// nothing.
struct FeedbackSupportStatus {
  enum Kind : std::uint8_t { none, form, link };
  Kind kind = none;
  std::string url;  // of the page
  bool operator==(const FeedbackSupportStatus&) const = default;
};

// As the user left the form.
struct FeedbackDraft {
  std::string email, subject, description;
  bool share_debug_info = true;
  bool has_text() const { return !email.empty() || !subject.empty() || !description.empty(); }
  bool operator==(const FeedbackDraft&) const = default;
};

struct FeedbackState {
  FeedbackSupportStatus support;
  bool is_consumer = false;
  bool in_progress = false;            // the feedback is being sent
  bool view_logs_in_progress = false;  // the logs are being collected for the user
  FeedbackDraft draft;
  bool operator==(const FeedbackState&) const = default;
};

// Feedback to the maker. It is sent whether or not its form is still open. The draft stays until
// the feedback is safe.
class FeedbackLogic {
 public:
  // The arguments must outlive this object.
  FeedbackLogic(const ipc_manager::DaemonCalls& calls,
                const repositories::Repositories& repositories,
                const sign_in::RegistrationLogic& registration, host::Host& host);
  // The same with another way to deliver.
  FeedbackLogic(const ipc_manager::DaemonCalls& calls,
                const repositories::Repositories& repositories,
                const sign_in::RegistrationLogic& registration, host::Host& host, Deliver deliver);

  const state::State<FeedbackState>& state() const { return state_; }
  const state::Events<Submission>& submissions() const { return submissions_; }
  // The user wanted to see the logs, which could not be collected.
  const state::Events<>& missing_logs() const { return missing_logs_; }
  // A link has asked for the form.
  const state::Events<>& requests() const { return requests_; }

  void update_draft(FeedbackDraft draft);
  // Sends the draft. `locale` is the language in which the form was shown.
  void submit(std::string locale);

  void view_logs();
  void open_support_url();
  void open_help_center();
  void view_diagnostics_documentation();

 private:
  void choose_support();
  void on_link(const std::string& link);
  void open(std::string url);
  async::Task<> deliver(Feedback feedback);
  async::Task<> show_logs();

  const repositories::Repositories& repositories_;
  const sign_in::RegistrationLogic& registration_;
  host::Host& host_;
  state::State<FeedbackState> state_;
  state::Events<Submission> submissions_;
  state::Events<> missing_logs_, requests_;
  FeedbackRepository repository_;
  FeedbackQueue queue_;
  state::Following settings_, registrations_, links_;
  async::TaskHandle<> delivering_, showing_logs_;
};

}  // namespace feedback
