/*
 * Decides when the window appears and carries the app through its end. At the start a task waits
 * briefly for content and then shows the window, while each opening or closing is stored for the
 * next login. Quitting takes two steps: quit() shows the window and raises a question or a
 * refusal, and confirm_quit() asks the daemon to disconnect before the window is told to quit.
 */
#include "shell/window_logic.h"

#include "events/log.h"
#include "state/until.h"

namespace shell {

using async::Task;

namespace {

// A daemon that runs has usually answered by then. Else the user sees that the app is starting.
constexpr auto longest_wait_for_content = std::chrono::milliseconds(60);
constexpr auto patience_when_quitting = std::chrono::seconds(10);

constexpr auto was_open_key = "vayl_app_window_was_visible";

}  // namespace

WindowLogic::WindowLogic(ipc_manager::IpcManager& manager,
                         const onboarding::Orchestrator& orchestrator,
                         const home::UIStatusMessageKeeper& status, host::Host& host)
    : manager_(manager),
      orchestrator_(orchestrator),
      status_(status),
      host_(host),
      recovery_(host.recovery.follow([this] { host_.window.relaunch(); })),
      openings_(host.window.is_open().follow_changes([this](bool is_open) { remember(is_open); })),
      showing_(async::spawn_local("first window", show_when_ready())) {}

void WindowLogic::remember(bool is_open) {
  host_.storage.set_string(was_open_key, is_open ? "true" : "false");
}

Task<> WindowLogic::show_when_ready() {
  // A stored "false" is the one value that keeps the window closed, and it counts at a login
  // alone.
  if (host_.starts_at_login && host_.storage.get_string(was_open_key) == "false") co_return;
  const auto has_content = [](onboarding::Phase phase) {
    return phase != onboarding::Phase::starting;
  };
  // The result does not matter: content or timeout, the window is shown next.
  std::ignore = co_await async::timeout(longest_wait_for_content,
                                        state::until(&orchestrator_.phase(), has_content));
  host_.window.show(/*to_front=*/false);
}

void WindowLogic::show() {
  showing_ = {};
  host_.window.show(/*to_front=*/true);
}

void WindowLogic::toggle() {
  if (host_.window.is_visible()) return host_.window.hide();
  show();
}

// ---- Quitting ----

void WindowLogic::quit() {
  // Must be read before show(), which opens the window and so has remember() store "true". If it
  // was closed, disconnect_and_quit() stores "false" again.
  is_open_for_question_ = !*host_.window.is_open();
  show();
  const auto& settings = status_.state()->setting_data;
  // A daemon that is gone keeps no connection.
  if (settings && settings->is_switch_locked() && !manager_.problem().value()) {
    quit_refusals_.tell();
  } else {
    quit_questions_.tell();
  }
}

void WindowLogic::confirm_quit() {
  // A second confirmation during the attempt changes nothing; after a refusal a new attempt can
  // start.
  if (!quitting_ || quitting_.ended())
    quitting_ = async::spawn_local("quitting", disconnect_and_quit());
}

// Only the daemon's refusal keeps the app: one that does not answer would keep it for ever.
Task<> WindowLogic::disconnect_and_quit() {
  // The layers tell, from the outside in, whether the daemon was asked, whether it answered in
  // time, and what it said. An error without a status is no refusal, so the app quits then too.
  auto answer = manager_.problem().value()
                    ? std::nullopt
                    : std::optional(co_await async::timeout(patience_when_quitting,
                                                            manager_.calls().set_always_on(false)));
  if (answer && *answer && !**answer && (**answer).error().status()) {
    LOG_ERROR("The app stays: the daemon refuses to disconnect").with("err", (**answer).error());
    quit_refusals_.tell();
    co_return;
  }
  if (is_open_for_question_) remember(false);
  host_.window.quit();
}

}  // namespace shell
