/*
 * Lists the pages and dialogs of the app as chains of controls to press, and presses them by way
 * of the accessibility tree. The names are texts of the current language, so visits() has to be
 * called after the language is chosen. go_to() hands them in order to press(), which searches the
 * tree until the control turns up or the time is over. The order matters, since one press opens
 * the place where the next control is.
 */
#include "app_pictures/visits.h"

#include <QAbstractButton>
#include <QAccessible>
#include <QApplication>
#include <QDeadlineTimer>
#include <QWidget>

#include "texts/localizations.h"

namespace app_pictures {

namespace {

// Used up only when a control does not turn up, so a long wait costs nothing on a way that works.
constexpr int patience_ms = 20'000;

bool can_be_pressed(QAccessibleInterface& part) {
  QAccessibleActionInterface* actions = part.actionInterface();
  // Plain widgets can have an action interface that names no action, so both are looked at. This
  // passes over a heading with the same words as a button.
  return actions && !actions->actionNames().isEmpty() && !part.state().disabled;
}

bool is_named(const QAccessibleInterface& control, const QString& wanted) {
  const QString name = control.text(QAccessible::Name);
  // Several buttons can share a name and differ in their description. One named "Configure" and
  // described as "Split tunnel" answers to "Configure: Split tunnel" as well as to "Configure".
  return name == wanted || name + ": " + control.text(QAccessible::Description) == wanted;
}

// Searches depth first and returns the first match, so of two controls with one name the earlier
// in the tree is pressed. A hidden part is left out with all that is below it.
QAccessibleInterface* find(QAccessibleInterface* part, const QString& name) {
  if (!part || part->state().invisible) return nullptr;
  if (can_be_pressed(*part) && is_named(*part, name)) return part;
  for (int i = 0; i < part->childCount(); ++i) {
    if (auto* found = find(part->child(i), name)) return found;
  }
  return nullptr;
}

// Waits until the control is there.
bool press(QWidget& window, const QString& name) {
  for (const QDeadlineTimer deadline(patience_ms); !deadline.hasExpired();) {
    // Searched anew in each turn, because the events handled in between can add and remove
    // controls.
    if (auto* control = find(QAccessible::queryAccessibleInterface(&window), name)) {
      // A screen reader's press of a button acts only after a tenth of a second.
      if (auto* button = qobject_cast<QAbstractButton*>(control->object())) {
        button->click();
      } else {
        control->actionInterface()->doAction(control->actionInterface()->actionNames().first());
      }
      // Does not wait for what the press opens. The next press() waits for its own control, and
      // after the last one the caller has to settle the window.
      return true;
    }
    QApplication::processEvents(QEventLoop::AllEvents, 10);
  }
  return false;
}

}  // namespace

std::vector<Visit> visits() {
  const auto& t = texts::current();
  const QString settings = t.navigation_settings_label();
  // Builds the form of name and description that is_named() compares with.
  const auto of = [](const QString& button, const QString& row) { return button + ": " + row; };
  const auto in_list = [&](const QString& button, const QString& list) {
    return std::vector<QString>{settings, of(button, list)};
  };
  // Takes the presses by value, so `edit_split_tunnel` stays as it is for its own visit.
  const auto then = [](std::vector<QString> presses, const QString& next) {
    presses.push_back(next);
    return presses;
  };
  const auto edit_split_tunnel = in_list(t.configure(), t.splitTunnel());
  using enum Owner;
  // The names are used as file names, so they have to differ, and tests go by endings such as
  // "home" and "diagnostics". An empty chain takes the page as it finds it, so "home" comes first
  // among its owner's visits where these share a window. The chains after it begin with the
  // navigation, which can be reached from the page before.
  return {{"onboarding", nobody, {}},
          {"onboarding-team", nobody, {t.continue_()}},
          {"onboarding-notifications", nobody, {t.agreeTermsContinue()}},
          {"home", consumer, {}},
          {"connectivity", consumer, {t.navigation_connectivity_label()}},
          {"diagnostics", consumer, {t.navigation_diagnostics_label()}},
          {"feedback", consumer, {t.navigation_shareFeedback_label()}},
          {"settings", consumer, {settings}},
          {"settings-proxy-port", consumer, {settings, t.modify()}},
          {"settings-split-tunnel", consumer, edit_split_tunnel},
          {"settings-split-tunnel-add", consumer, then(edit_split_tunnel, t.addEntry())},
          {"settings-fallback-domains", consumer, in_list(t.configure(), t.localDomainFallback())},
          {"settings-trusted-networks", consumer, in_list(t.configure(), t.pauseWiFiNetworks())},
          {"profile", consumer, {t.navigation_profile_label()}},
          {"profile-team-login",
           consumer,
           {t.navigation_profile_label(),
            of(t.accountPage_teamLogin_button(), t.accountPage_teamLogin_heading())}},
          {"about", consumer, {t.navigation_about_label()}},
          {"about-narrow-navigation", consumer, {t.navigation_collapseMenu_tooltip()}},
          {"organization-home", organization, {}},
          {"organization-connectivity", organization, {t.navigation_connectivity_label()}},
          {"organization-diagnostics", organization, {t.navigation_diagnostics_label()}},
          {"organization-diagnostics-tools",
           organization,
           {t.navigation_diagnostics_label(), t.troubleshootingTools()}},
          {"organization-settings", organization, {settings}},
          {"organization-settings-lan-access", organization, {settings, t.accessResources()}},
          {"organization-settings-override-code", organization, {settings, t.enterAdminCode()}},
          {"organization-settings-split-tunnel", organization, in_list(t.view(), t.splitTunnel())},
          {"organization-settings-fallback-domains", organization,
           in_list(t.view(), t.localDomainFallback())},
          {"organization-profile", organization, {t.navigation_profile_label()}}};
}

std::string go_to(const Visit& visit, QWidget& window) {
  for (const QString& name : visit.presses) {
    // Stops at the first control that did not turn up and returns its name for the message; the
    // empty string means success.
    if (!press(window, name)) return name.toStdString();
  }
  return "";
}

}  // namespace app_pictures
