#pragma once

#include <memory>

#include "host/host.h"

class QWidget;

namespace desktop {

// The app's one window. Closing hides it: the app goes on in the menu bar. It ends when Qt's loop
// does, or the user's session: that would be held up by a window that does not close.
class AppWindow final : public host::Window {
 public:
  AppWindow();
  ~AppWindow() override;

  void set_content(QWidget* content);
  // Called whenever the user comes back to the window from another program.
  void on_activated(std::function<void()> callback);

  void show(bool to_front) override;
  void hide() override;
  bool is_visible() const override;
  const state::State<bool>& is_open() const override { return is_open_; }
  void quit() override;
  void relaunch() override;
  // The same, but leaves the new one's window as the user has left this one.
  void relaunch_unnoticed();
  // Whether the user works in it: has just touched it, or not long ago left a text half-written.
  // `has_unsaved` tells of one in a form that was closed, and the like; the window knows of the
  // open ones.
  bool is_in_use(bool has_unsaved) const;
  // After the end of Qt's loop: whether the app shall start anew, and how.
  enum class Relaunch : std::uint8_t { none, with_open_window, as_it_was };
  Relaunch wanted_relaunch() const { return relaunch_; }

 private:
  class Frame;
  state::State<bool> is_open_;
  std::unique_ptr<Frame> frame_;
  bool has_place_ = false;
  Relaunch relaunch_ = Relaunch::none;
};

}  // namespace desktop
