/*
 * Mirrors the state of a `TrayLogic` in a system tray icon and hands clicks back to it. Each new
 * state rebuilds the icon, the menu and the tool tip from scratch. Clicks go the other way, from
 * Qt's signals to `logic_`, which `follow` has to set first; until then clicks on the icon do
 * nothing. Notices are separate from that state and share only the icon.
 */
#include "desktop/tray.h"

#include "artwork/pictures.h"
#include "async/blocking.h"
#include "components/style.h"
#include "platform/notification_permission.h"

namespace desktop {

namespace {

// The order decides: a connected tunnel with a `problem` still gets the Disconnected picture, and
// `needs_attention` beats both.
artwork::TrayState picture_of(const shell::TrayState& state) {
  if (state.needs_attention) return artwork::TrayState::Attention;
  if (state.problem) return artwork::TrayState::Disconnected;
  if (state.tunnel.is_connected()) return artwork::TrayState::Connected;
  const bool is_resting =
      state.tunnel.is<daemon_status::Disconnected>() || state.tunnel.is<daemon_status::Unable>();
  return is_resting ? artwork::TrayState::Disconnected : artwork::TrayState::Connecting;
}

}  // namespace

Tray::Tray() {
  icon_.setContextMenu(&menu_);
  // Qt asks for the shape of a menu only when its size changes. It also depends on the compositor.
  QObject::connect(&menu_, &QMenu::aboutToShow, &menu_, [this] { menu_.resize(1, 1); });
  QObject::connect(&icon_, &QSystemTrayIcon::activated, &menu_,
                   [this](QSystemTrayIcon::ActivationReason reason) {
                     // Only a plain click counts here; Qt itself opens the context menu.
                     if (reason == QSystemTrayIcon::Trigger && logic_) logic_->click_icon();
                   });
  QObject::connect(&icon_, &QSystemTrayIcon::messageClicked, &menu_, [this] {
    // The action is taken out before it runs, so it runs once, and it may itself show a new notice
    // without losing that one's action.
    if (on_notice_clicked_) return std::exchange(on_notice_clicked_, nullptr)();
    // The system does not say which notice was clicked, so only the latest one's action is known.
    // Any click opens the window, which shows the other notices too.
    if (logic_) logic_->select({.kind = shell::TrayItem::open});
  });
}

state::Following Tray::follow(shell::TrayLogic& logic) {
  logic_ = &logic;
  auto following = logic.state().follow([this](const auto& state) { show_state(state); });
  icon_.show();
  return following;
}

void Tray::show_state(const shell::TrayState& state) {
  const auto& t = texts::current();
  // Most desktops have a dark bar.
  icon_.setIcon(artwork::tray_icon(picture_of(state), Qt::white));
  menu_.clear();
  const auto items = shell::tray_menu(state, t);
  // A separator goes between runs of different kinds, but not above the connection toggle: status,
  // toggle, mode, mode, open gives one above the first mode and one above open.
  for (std::size_t i = 0; i < items.size(); ++i) {
    const shell::TrayItem& item = items[i];
    if (i > 0 && item.kind != items[i - 1].kind && item.kind != shell::TrayItem::toggle_connection)
      menu_.addSeparator();
    QString label = item.label;
    // Qt reads a single & as the mark of a shortcut key, so "A&B" is passed as "A&&B" to appear as
    // written.
    QAction* action = menu_.addAction(label.replace('&', "&&"));
    action->setEnabled(item.is_enabled);
    action->setProperty(components::informative_property, item.kind == shell::TrayItem::status);
    action->setCheckable(item.kind == shell::TrayItem::mode);
    action->setChecked(item.is_checked);
    // The item is copied because `items` ends with this call, while the action lives until the
    // next `clear()`.
    QObject::connect(action, &QAction::triggered, action, [this, item] { logic_->select(item); });
  }
  // The first item doubles as the tool tip, so `tray_menu` must give at least one.
  icon_.setToolTip("Quorvane Vayl: " + QString(items.front().label));
}

void Tray::show(host::Notification notification) {
  // Replaces the action of the previous notice, even when this one has none.
  on_notice_clicked_ = std::move(notification.on_activated);
  icon_.showMessage(QString::fromStdString(notification.title),
                    QString::fromStdString(notification.text), artwork::app_icon());
}

bool Tray::needs_permission() const {
  return platform::notification_permission() == platform::NotificationPermission::undecided;
}

async::Task<> Tray::ask_for_permission() {
  co_await async::blocking([] { platform::ask_for_notifications(); });
}

}  // namespace desktop
