// Signing in at an organisation's page, in a window of its own or in the user's browser. The
// browser comes back with a link, which the system hands to the app.
//
// Any program can open such a link. A token counts only when the user has begun to sign in here,
// and when it comes from the host of that organisation. For all others the user is asked first.

#pragma once

#include <expected>
#include <optional>
#include <string>

#include "async/oneshot.h"
#include "browser_sign_in/callback.h"
#include "browser_sign_in/team.h"
#include "host/host.h"
#include "ipc_manager/ipc_manager.h"
#include "secret/secret.h"
#include "state/events.h"

namespace sign_in {

using browser_sign_in::Team;

// Why a sign-in has come to nothing: the browser, or the daemon.
struct QzAuthenticationError {
  std::string text;
  std::optional<vayl_ipc::IpcError> ipc_error;
  std::string to_text() const { return ipc_error ? ipc_error->to_text() : text; }
};

struct ReauthCallbackResult {
  enum Kind : std::uint8_t { success, failure, missing, launch_failure };
  Kind kind = missing;
  std::string detail;  // the host that reports the success, or the reason of the failure
};

// Somebody else wants the device to be enrolled: a link with a token, or a program without one.
struct EnrolmentProposal {
  Team team;
  std::optional<secret::Text> token;
};

class QzAuthenticator {
 public:
  // The arguments must outlive this object.
  QzAuthenticator(const ipc_manager::IpcManager& manager, host::Host& host);

  template <class T>
  using Result = std::expected<T, QzAuthenticationError>;

  // ---- Enrolling ----

  // Opens the organisation's page and waits for its token. Dropping the task closes the page.
  async::Task<Result<secret::Text>> authenticate(Team team);
  // Opens the page of the sign-in that is under way again.
  void relaunch_browser();
  // Enrols the device, in the place of an earlier registration.
  async::Task<Result<void>> register_device(secret::Text token);
  // The app asks the user whether to go on.
  const state::Events<EnrolmentProposal>& proposals() const { return proposals_; }

  // ---- Signing in again ----

  // From now on links may report the result of signing in again. Opens no page.
  void begin_reauth(const std::string& team);
  // Closes the page, and ignores such links.
  void cancel_reauth();
  void start_reauth(const Team& team);
  // Brings the open page to the front, or opens it.
  void focus_or_start_reauth(const Team& team);
  const state::Events<ReauthCallbackResult>& reauth_callbacks() const { return reauth_callbacks_; }

 private:
  struct SignIn {
    Team team;
    async::OneshotSender<secret::Text> token;
  };
  class Pending;

  void on_link(const std::string& link);
  void on_token(const std::string& host, secret::Text token);
  void on_reauth_link(const browser_sign_in::Callback& callback);
  void propose(const std::string& host, std::optional<secret::Text> token);

  async::Task<bool> open_page(std::string url);
  async::Task<> open_page_or_report(std::string url);
  void close_page();

  const ipc_manager::DaemonCalls& calls_;
  host::Host& host_;
  std::optional<SignIn> sign_in_;
  int last_sign_in_ = 0;
  bool is_reauthenticating_ = false;
  state::Events<EnrolmentProposal> proposals_;
  state::Events<ReauthCallbackResult> reauth_callbacks_;
  state::Following links_, updates_;
  async::TaskHandle<> opening_;
};

}  // namespace sign_in
