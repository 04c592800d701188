/*
 * Runs the app in a window against a simulated daemon and looks at it as a user would: at visible
 * labels, at names for screen readers and at the control with the keyboard. A test makes a Device
 * for some owner, sets what the daemon answers, opens the window, and then sends statuses or
 * presses keys. Answers that matter at the start must be set before open(). Changes reach the
 * window through tasks and events, so a test lets the app settle, or waits for a condition, before
 * it checks anything. The fixtures further down vary the pace, the clock, the language and the
 * size.
 */
#include <gmock/gmock.h>

#include <QAccessible>
#include <QElapsedTimer>
#include <QLabel>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QScrollArea>
#include <QScrollBar>
#include <QStackedWidget>

#include "app_pictures/visits.h"
#include "components/text.h"
#include "desktop/task_loop.h"
#include "gui_testing/fixture.h"
#include "screens/feedback_dialog.h"
#include "texts/localizations.h"

namespace screens {
namespace {

using app_pictures::Device;
using app_pictures::Owner;
using daemon_status::DaemonStatus;
using ipc_manager::answer;

class Screens : public gui_testing::GuiTest {
 protected:
  // Opens wide enough for the navigation to stand beside the page; tests of the menu that slides
  // in make the window 500 wide afterwards. Returns once the app knows what to show first.
  static void open(Device& device) {
    device.window().resize(900, 680);
    device.window().show();
    EXPECT_TRUE(wait_until(
        [&] { return *device.app().orchestrator.phase() != onboarding::Phase::starting; }));
    app_pictures::settle();
  }
  // How many toasts and dialogs with this name can be seen.
  static std::ptrdiff_t count(Device& device, const QString& name) {
    // accessibleName() is what was set on the widget for screen readers, not the text it shows. A
    // label with the same words is therefore not counted unless it was given that name as well.
    return std::ranges::count_if(device.window().findChildren<QWidget*>(), [&](auto* widget) {
      return widget->isVisible() && widget->accessibleName() == name;
    });
  }

  static bool shows(Device& device, const QString& text) {
    // The whole text has to be equal. Labels on hidden pages are children of the window too, which
    // is why visibility is asked.
    return std::ranges::any_of(device.window().findChildren<QLabel*>(), [&](auto* shown) {
      return shown->isVisible() && shown->text() == text;
    });
  }
  static bool takes_clicks(const QWidget* widget) {
    // Qt keeps the mouse from a widget when any of its parents has this attribute, so the button
    // alone does not tell.
    for (; widget; widget = widget->parentWidget())
      if (widget->testAttribute(Qt::WA_TransparentForMouseEvents)) return false;
    return true;
  }
  // As a mouse does: what ignores it lets it through to what lies below. Waits for the button,
  // which comes with the daemon's first status and takes no clicks for a moment.
  static void double_click(Device& device, const QString& name) {
    const QPushButton* found = nullptr;
    ASSERT_TRUE(QTest::qWaitFor(
        [&] {
          for (const auto* button : device.window().findChildren<QPushButton*>())
            if (button->isVisible() && button->text() == name && takes_clicks(button))
              found = button;
          return found != nullptr;
        },
        30000))
        << "There is no " << name.toStdString();
    // Worked out once, before the first click. The second click goes to the same point of the
    // window, and so meets whatever button has come there in between.
    const QPoint place = found->mapTo(&device.window(), found->rect().center());
    QTest::mouseClick(device.window().windowHandle(), Qt::LeftButton, {}, place);
    QTest::mouseClick(device.window().windowHandle(), Qt::LeftButton, {}, place);
  }

  // Returns the name and the description that a screen reader says of the control with the
  // keyboard.
  static std::string focused(Device& device) {
    QWidget* control = device.window().focusWidget();
    // Each of these cases has its own words, so that a failed comparison says what was wrong with
    // the keyboard.
    if (!control) return "nothing";
    if (!control->isVisible()) return "something hidden";
    auto* accessible = QAccessible::queryAccessibleInterface(control);
    const QString description = accessible->text(QAccessible::Description);
    // Joined as "name: description", or just the name when there is no description. Tests build
    // the text they expect in the same form.
    return (accessible->text(QAccessible::Name) + (description.isEmpty() ? "" : ": " + description))
        .toStdString();
  }
  static void focus(Device& device, const QString& name) {
    for (auto* button : device.window().findChildren<QAbstractButton*>())
      if (button->isVisible() && button->text() == name) return button->setFocus();
    FAIL() << "There is no " << name.toStdString();
  }
  static void press_key(Device& device, Qt::Key key) {
    // Goes to the control that has the keyboard, as a real key would, so there has to be one.
    QTest::keyClick(device.window().focusWidget(), key);
    app_pictures::settle();
  }

  const texts::QuorvaneLocalizations& t_ = texts::current();
  desktop::TaskLoop tasks_;
};

TEST_F(Screens, TellTheEndOfARetryOnTheHomePageOnly) {
  Device device(Owner::consumer);
  device.daemon().calls.set_always_on = [](bool) { return ipc_manager::done(); };
  device.daemon().calls.reconnect = [] { return ipc_manager::done(); };
  open(device);
  // Goes once through a failure, a retry by the user and a success, and returns how many toasts
  // tell of it.
  const auto retry = [&] {
    device.tell(daemon_status::Unable{daemon_status::NoNetwork()});
    app_pictures::settle();
    device.app().tunnel.connect();
    device.tell(daemon_status::Connected());
    app_pictures::settle();
    return count(device, t_.homePage_connectionRestored_toast());
  };
  ASSERT_EQ(
      app_pictures::go_to({"", Owner::consumer, {t_.navigation_settings_label()}}, device.window()),
      "");
  EXPECT_EQ(retry(), 0);
  ASSERT_EQ(
      app_pictures::go_to({"", Owner::consumer, {t_.navigation_home_label()}}, device.window()),
      "");
  // Exactly one: the toast for this retry, and none that was kept back from the one on the
  // settings page.
  EXPECT_EQ(retry(), 1);
}

TEST_F(Screens, KeepAnErrorWhileTheDaemonTriesAgain) {
  Device device(Owner::consumer);
  open(device);
  device.tell(daemon_status::Unable{daemon_status::HappyEyeballsFailed()});
  app_pictures::settle();
  EXPECT_FALSE(shows(device, t_.homePage_status_connecting()));
  device.tell(daemon_status::Connecting{daemon_status::CheckingNetwork()});
  app_pictures::settle();
  // The error and the new attempt are seen together, since a bare "connecting" would take the
  // reason away at each attempt.
  EXPECT_TRUE(shows(device, t_.unableError_destinationUnreachable_title()));
  EXPECT_TRUE(shows(device, t_.homePage_status_connecting()));
  focus(device, t_.navigation_home_label());
  // The part after the colon is the reason for the dot on the entry, which a screen reader reads
  // as its description.
  EXPECT_EQ(focused(device), t_.navigation_home_label() + ": " + t_.unableConnect());
}

// As after an update: nobody needs to log in again.
TEST_F(Screens, WaitWhileTheDaemonLoadsTheRegistration) {
  Device device(Owner::consumer);
  open(device);
  // The registration is reported as missing, but with the start of the daemon as the reason. The
  // app must take this for a wait and not for an error.
  device.tell(
      daemon_status::Unable{daemon_status::RegistrationMissing{registration::DaemonStartup()}});
  app_pictures::settle();
  EXPECT_FALSE(shows(device, t_.unableError_registrationMissing_title()));
  for (const QString& page :
       {QString(t_.navigation_diagnostics_label()), QString(t_.navigation_home_label())}) {
    ASSERT_EQ(app_pictures::go_to({"", Owner::consumer, {page}}, device.window()), "");
    EXPECT_TRUE(wait_until([&] { return shows(device, t_.settingThingsUpOnlyTakesMoment()); }))
        << page.toStdString();
  }
  focus(device, t_.navigation_home_label());
  // With an error the entry would have a description after its name, as in the test above.
  EXPECT_EQ(focused(device), t_.navigation_home_label()) << "nothing there wants the user";
  device.tell(daemon_status::Connecting{daemon_status::CheckingNetwork()});
  app_pictures::settle();
  EXPECT_FALSE(shows(device, t_.settingThingsUpOnlyTakesMoment()));
  EXPECT_TRUE(shows(device, t_.homePage_status_connecting()));
}

// A key that was meant for the connection must not change the mode, which comes next on the page.
TEST_F(Screens, KeepTheKeyboardWhereTheConnectionIs) {
  const DaemonStatus failed = daemon_status::Unable{daemon_status::HappyEyeballsFailed()};
  // What focused() gives for the button while this error is shown: its name, and the title of the
  // error as its description.
  const std::string retry =
      t_.homePage_retryConnection_button() + ": " + t_.unableError_destinationUnreachable_title();
  Device device(Owner::consumer);
  open(device);
  // Sends a status and returns where the keyboard is once the page has changed.
  const auto after = [&](const DaemonStatus& status) {
    device.tell(status);
    app_pictures::settle();
    return focused(device);
  };
  after(daemon_status::Connected());
  focus(device, t_.disconnect());
  // "Disconnect" had the keyboard and the page got other buttons, so it goes to the main one of
  // the error.
  EXPECT_EQ(after(failed), retry);
  EXPECT_EQ(after(daemon_status::Unable{daemon_status::NoNetwork()}),
            t_.homePage_retryConnection_button() + ": " + t_.unableError_noNetwork_title());
  // An error has this button as well. The next two statuses keep it on the page, and the keyboard
  // must stay on it and not jump to the main button.
  focus(device, t_.disconnect());
  EXPECT_EQ(after(failed), t_.disconnect()) << "another error, and the same buttons";
  EXPECT_EQ(after(daemon_status::Connected()), t_.disconnect());

  // While the daemon loads the registration, there is nothing to press.
  after(daemon_status::Unable{daemon_status::RegistrationMissing{registration::DaemonStartup()}});
  // The keyboard had no button to rest on during the wait, and comes to the connection's button as
  // soon as there is one again.
  EXPECT_EQ(after(daemon_status::Disconnected()), t_.connect());

  // In the meantime the user may have asked something else, or have gone elsewhere.
  device.app().window.quit();
  // The question about quitting is open now. The page below changes its buttons, but must not take
  // the keyboard out of the dialog.
  EXPECT_EQ(after(failed), t_.cancel());
  press_key(device, Qt::Key_Escape);
  // The button that had the keyboard before the dialog may be gone by now, so it goes to the one
  // that matters at present.
  EXPECT_EQ(focused(device), retry);
  // The user has moved to the navigation, and the two changes of status that follow must leave the
  // keyboard there.
  focus(device, t_.navigation_profile_label());
  EXPECT_EQ(after(daemon_status::Connected()), t_.navigation_profile_label());
  EXPECT_EQ(after(failed), t_.navigation_profile_label());
}

TEST_F(Screens, GiveTheKeyboardToEachNewPage) {
  Device device(Owner::nobody);
  open(device);
  // Presses a button by the keyboard and returns what has the keyboard on the page that follows.
  const auto next = [&](const QString& button) {
    focus(device, button);
    press_key(device, Qt::Key_Return);
    return focused(device);
  };
  EXPECT_EQ(next(t_.agreeTermsContinue()), t_.notificationsAllowLabel());
  EXPECT_EQ(next(t_.notificationsAllowLabel()), t_.navigation_home_label());
  device.window().resize(500, 680);
  app_pictures::settle();
  // At this width the entry that had the keyboard is put away with the drawer, and the button that
  // opens the drawer takes over.
  EXPECT_EQ(focused(device), t_.navigation_expandMenu_tooltip());
}

async::Task<vayl_ipc::IpcResult<>> never_answer() {
  // Never wakes, so the return below is not reached; it is there to make this a coroutine with the
  // type of a daemon's answer. A test can thus hold the app in the middle of a request.
  co_await async::sleep_until(async::never);
  co_return {};
}

TEST_F(Screens, DoNotEndAnEnrolmentForASecondReturn) {
  Device device(Owner::nobody);
  device.daemon().calls.create_consumer_registration = [] { return never_answer(); };
  open(device);
  focus(device, t_.agreeTermsContinue());
  // The first Return starts the enrolment. The second goes to whatever has the keyboard on the
  // waiting page, and would end the enrolment if that were a button to cancel.
  for (int press = 0; press < 2; ++press) press_key(device, Qt::Key_Return);
  EXPECT_TRUE(shows(device, t_.settingThingsUpOnlyTakesMoment()));
}

// "Re-authenticate" needs a connection, and "Logout" is next to it.
TEST_F(Screens, LogNobodyOutForAKeyThatWasMeantForAnother) {
  Device device(Owner::organization);
  open(device);
  device.tell(daemon_status::Connected());
  ASSERT_EQ(app_pictures::go_to({"", Owner::organization, {t_.navigation_profile_label()}},
                                device.window()),
            "");
  app_pictures::settle();
  // The check after this makes sure that the button was enabled and took the keyboard, without
  // which the test would prove nothing.
  focus(device, t_.reAuthenticate());
  ASSERT_EQ(focused(device), t_.reAuthenticate());
  device.tell(daemon_status::Unable{daemon_status::HappyEyeballsFailed()});
  app_pictures::settle();
  EXPECT_EQ(focused(device), "") << "the card has the keyboard, on which keys do nothing";
}

// Beside the page they also open what they lead to, as anybody can see at once.
TEST_F(Screens, OpenNoPageForAnArrowInTheMenuThatCoversThem) {
  Device device(Owner::consumer);
  open(device);
  // Its index tells which page is open, apart from where the keyboard is.
  const auto* pages = device.window().findChild<QStackedWidget*>();
  focus(device, t_.navigation_home_label());
  press_key(device, Qt::Key_Down);
  EXPECT_EQ(focused(device), t_.navigation_connectivity_label());
  EXPECT_EQ(pages->currentIndex(), 1);

  device.window().resize(500, 680);
  app_pictures::settle();
  // The keyboard is on the button for the menu after the window became narrow, so Space opens the
  // menu, which starts at the entry of the open page.
  press_key(device, Qt::Key_Space);
  EXPECT_EQ(focused(device), t_.navigation_connectivity_label());
  // Goes down to the last entry, the action that opens no page. The arrows do not start again at
  // the top when they come to the end.
  for (int step = 0; step < 6; ++step) press_key(device, Qt::Key_Down);
  EXPECT_EQ(focused(device), t_.navigation_shareFeedback_label());
  for (const Qt::Key key : {Qt::Key_Up, Qt::Key_Left, Qt::Key_Right}) press_key(device, key);
  EXPECT_EQ(focused(device), t_.navigation_about_label());
  // The keyboard has been on several entries by now, and the page is still the one that was opened
  // before the window became narrow.
  EXPECT_EQ(pages->currentIndex(), 1);
  press_key(device, Qt::Key_Return);
  EXPECT_EQ(pages->currentIndex(), 5);
  EXPECT_EQ(focused(device), t_.navigation_expandMenu_tooltip()) << "the menu has closed";
}

// The page ignores presses for a moment after its buttons have changed.
class HastyPresses : public Screens {
 protected:
  // The time for which the page ignores presses follows this interval. Two seconds leave room for
  // a second press to come within it even when the test runs slowly.
  HastyPresses() { QApplication::setDoubleClickInterval(2000); }  // for busy machines
  ~HastyPresses() override { QApplication::setDoubleClickInterval(usual_); }

  // Stands in for the open() of Screens and first has the daemon note each request to switch the
  // connection on or off, so that tests can compare the whole list.
  void open(Device& device) {
    device.daemon().calls.set_always_on = [this](bool on) {
      asked_.push_back(on);
      return ipc_manager::done();
    };
    Screens::open(device);
  }

  std::vector<bool> asked_;  // of the daemon

 private:
  // Members get their values before the body of the constructor runs, so this still reads the
  // usual interval. It is put back at the end because it belongs to the application and would
  // reach the tests that follow.
  const int usual_ = QApplication::doubleClickInterval();
};

TEST_F(HastyPresses, OfADoubleClickCountOnce) {
  Device device(Owner::consumer);
  open(device);
  double_click(device, t_.connect());
  app_pictures::settle();
  // The second click lands where "Cancel" may be by now. Had it counted, there would be a false
  // after the true.
  ASSERT_EQ(asked_, std::vector{true});  // and not cancelled
  device.tell(daemon_status::Connecting{daemon_status::CheckingNetwork()});
  // Waits until "Cancel" takes clicks again, so here the first click counts, and the last request
  // is to switch off.
  double_click(device, t_.cancel());
  app_pictures::settle();
  EXPECT_FALSE(asked_.back());
}

// The keyboard comes to "Disconnect" when the connection comes back by itself, and to "Retry
// connection" when it fails.
TEST_F(HastyPresses, OfAKeyThatWasMeantForAnotherButtonDoNothing) {
  Device device(Owner::consumer);
  open(device);
  const auto press_return_at = [&](const QString& button) {
    // Compares the start alone, as the name of the retry button is followed by the title of the
    // error.
    ASSERT_TRUE(wait_until([&] { return focused(device).starts_with(button.toStdString()); }));
    press_key(device, Qt::Key_Return);
    // Nothing was asked, although the button had the keyboard when Return came: its moment of rest
    // was not over.
    EXPECT_EQ(asked_, std::vector<bool>());
  };
  device.tell(daemon_status::Connected());
  app_pictures::settle();
  focus(device, t_.disconnect());
  device.tell(daemon_status::Unable{daemon_status::HappyEyeballsFailed()});
  press_return_at(t_.homePage_retryConnection_button());
  device.tell(daemon_status::Connected());
  press_return_at(t_.disconnect());
  // The same attribute that keeps the mouse away marks the time in which keys do nothing. Once it
  // is gone, the next Return must count.
  ASSERT_TRUE(wait_until([&] { return takes_clicks(device.window().focusWidget()); }));
  press_key(device, Qt::Key_Return);
  EXPECT_EQ(asked_, std::vector{false});
}

// The daemon tries again every half minute, and the buttons of the error stay.
TEST_F(HastyPresses, CountWhileAFailedConnectionIsTriedAgain) {
  Device device(Owner::consumer);
  open(device);
  device.tell(daemon_status::Unable{daemon_status::HappyEyeballsFailed()});
  app_pictures::settle();
  focus(device, t_.homePage_retryConnection_button());
  ASSERT_TRUE(wait_until([&] { return takes_clicks(device.window().focusWidget()); }));
  // The error stays with the same buttons during a new attempt, so no new moment of rest may begin
  // here.
  device.tell(daemon_status::Connecting{daemon_status::CheckingNetwork()});
  ASSERT_TRUE(wait_until([&] { return shows(device, t_.homePage_status_connecting()); }));
  press_key(device, Qt::Key_Return);
  EXPECT_EQ(asked_, std::vector{true});

  device.tell(daemon_status::Unable{daemon_status::NoNetwork()});
  ASSERT_TRUE(wait_until([&] { return shows(device, t_.unableError_noNetwork_title()); }));
  press_key(device, Qt::Key_Return);
  // Still one request: another error brings buttons of its own, and the Return that came right
  // after them is ignored.
  EXPECT_EQ(asked_, std::vector{true}) << "the buttons are those of another error";
}

TEST_F(Screens, SayThatAnAdministratorHasRemovedTheDevice) {
  using enum registration::RegistrationInvalidatedReason;
  Device device(Owner::organization);
  // The daemon still names an organisation after the removal, which makes it possible to see below
  // that the app does not go straight to its sign-in.
  device.daemon().calls.get_current_organization = [] { return answer<std::string>("acme"); };
  device.daemon().calls.get_mdm_configurations = [] {
    return answer<vayl_ipc::MdmConfigurations>({});
  };
  open(device);
  // Set before the status is sent, so that the app finds no registration when it asks in response.
  device.daemon().registration =
      std::unexpected(vayl_ipc::IpcError::of(vayl_ipc::IpcStatus::MissingRegistration));
  device.tell(daemon_status::Unable{
      daemon_status::RegistrationMissing{registration::Invalidated{Revoked}}});
  device.daemon().tell(vayl_ipc::update::ConfigurationUpdated());
  app_pictures::settle();
  EXPECT_TRUE(shows(device, t_.whatWouldLikeUseClient()));
  EXPECT_TRUE(shows(device, t_.deviceNotOrganization()));
  // The user did not log out, and so must not be told that it succeeded.
  EXPECT_EQ(count(device, t_.appPage_logOutSuccessful_toast()), 0);
  EXPECT_TRUE(device.desktop().sign_in_window.opened.empty());

  Device fresh(Owner::nobody);  // and the service has refused to register it
  open(fresh);
  // The registration is reported as invalid here too, but for another reason and on a device that
  // never had one, so the banner about a removal would be untrue.
  fresh.tell(daemon_status::Unable{
      daemon_status::RegistrationMissing{registration::Invalidated{ApiMismatch}}});
  app_pictures::settle();
  EXPECT_FALSE(shows(fresh, t_.deviceNotOrganization()));
}

TEST_F(Screens, AskEachQuestionOnceAtATime) {
  Device device(Owner::consumer);
  open(device);
  // Asks for three dialogs, and then for the same three while they are open. Each must be there
  // once at the end.
  for (int time = 0; time < 2; ++time) {
    device.desktop().app_links.tell("com.quorvane.vayl://open?feedback=browser");
    device.app().window.quit();
    device.desktop().app_links.tell(
        "com.quorvane.vayl://acme.access.quorvane.example/auth?token=any");
  }
  app_pictures::settle();
  EXPECT_EQ(count(device, t_.quitQuorvaneVayl()), 1);
  EXPECT_EQ(count(device, t_.accountPage_teamLoginConfirm_title()), 1);
  EXPECT_EQ(count(device, t_.feedbackDialog_title()), 1);
}

TEST_F(Screens, AskForNotificationsOnNewDevicesOnly) {
  for (const Owner owner : {Owner::nobody, Owner::consumer}) {
    Device device(owner);
    device.desktop().wants_permission = true;
    open(device);
    if (owner == Owner::nobody) {
      // Passing this button is what clears the wish for permission on the simulated desktop.
      ASSERT_EQ(
          app_pictures::go_to({"", owner, {t_.agreeTermsContinue(), t_.notificationsAllowLabel()}},
                              device.window()),
          "");
    }
    ASSERT_EQ(app_pictures::go_to({"", owner, {t_.navigation_about_label()}}, device.window()), "");
    // Still set for the consumer, who came to the pages without being asked, and cleared for the
    // new user.
    EXPECT_EQ(device.desktop().wants_permission, owner == Owner::consumer);
  }
}

TEST_F(Screens, ComplainOnceOfAConfigurationThatFails) {
  Device device(Owner::nobody);
  // No configuration is active and there are two to choose from, so the app has to ask.
  device.daemon().calls.get_mdm_configurations = [] {
    return answer<vayl_ipc::MdmConfigurations>(
        {{.active = std::nullopt, .available = {"Office", "Field work"}}});
  };
  open(device);
  auto& onboarding = device.app().onboarding;
  const auto complaints = [&] {
    app_pictures::settle();
    return count(device, t_.unableSelectConfigurationTryAgain());
  };
  onboarding.select_configuration("Office");
  onboarding.submit_configuration();
  EXPECT_EQ(complaints(), 1);
  // Another choice gives the page a new state after the failure. The first toast is still there,
  // so a second complaint would make the count 2.
  onboarding.select_configuration("Field work");
  EXPECT_EQ(complaints(), 1);
}

TEST_F(Screens, NarrowTheNavigationForWhoeverWantsMoreRoom) {
  Device device(Owner::consumer);
  open(device);
  const auto* page = device.window().findChild<QStackedWidget*>();
  // The width with the labels shown, by which the later widths are judged.
  const int width = page->width();
  const auto press = [&](const QString& name) {
    return app_pictures::go_to({"", Owner::consumer, {name}}, device.window());
  };
  ASSERT_EQ(press(t_.navigation_collapseMenu_tooltip()), "");
  app_pictures::settle();
  EXPECT_GE(page->width(), width + 100);
  ASSERT_EQ(press(t_.navigation_settings_label()), "") << "its icon has the name";
  // While the drawer slides it shows its labels whatever the user chose. Going there and back must
  // not lose the choice, so the page is as wide as before.
  device.window().resize(500, 680);  // the drawer slides in there, with its labels
  device.window().resize(900, 680);
  app_pictures::settle();
  EXPECT_GE(page->width(), width + 100);
  ASSERT_EQ(press(t_.navigation_expandMenu_tooltip()), "");
  app_pictures::settle();
  // Exactly the first width, so nothing of the narrow drawer is left over.
  EXPECT_EQ(page->width(), width);
}

TEST_F(Screens, SayThatTheServiceIsNotThereAndKeepWhatTheUserTypes) {
  Device device(Owner::nobody);
  open(device);
  ASSERT_EQ(app_pictures::go_to({"", Owner::nobody, {t_.continue_()}}, device.window()), "");
  // An unfinished name, which nothing but the field itself knows.
  QTest::keyClicks(device.window().focusWidget(), "acm");
  device.daemon().die();
  app_pictures::settle();
  EXPECT_TRUE(shows(device, t_.serviceError_connectionLost_title()));
  // The stage is still there but hidden, and shows() counts visible labels alone.
  EXPECT_FALSE(shows(device, t_.whatTeamName()));
  device.daemon().is_running = true;
  EXPECT_TRUE(wait_until([&] { return shows(device, t_.whatTeamName()); }));
  const auto* name = device.window().findChild<QLineEdit*>();
  // The same field with its text and the keyboard: the stage was shown again and not made anew.
  EXPECT_EQ(name->text(), "acm");
  EXPECT_EQ(device.window().focusWidget(), name);
}

TEST_F(Screens, ShowNoOldStatusForThePresentOne) {
  Device device(Owner::consumer);
  open(device);
  device.tell(daemon_status::Connected());
  for (const QString& page :
       {QString(t_.navigation_connectivity_label()), QString(t_.navigation_diagnostics_label())}) {
    // The round before has ended the daemon, so it has to run again for the second page.
    device.daemon().is_running = true;
    ASSERT_EQ(app_pictures::go_to({"", Owner::consumer, {page}}, device.window()), "");
    ASSERT_TRUE(wait_until([&] { return shows(device, t_.connected()); })) << page.toStdString();
    device.daemon().die();
    // Waits for the text to go, as a page may hold the last status it got until it learns that the
    // daemon has ended.
    EXPECT_TRUE(wait_until([&] { return !shows(device, t_.connected()); })) << page.toStdString();
  }
}

TEST_F(Screens, KeepTheButtonsOfTheFeedbackInSight) {
  Device device(Owner::consumer);
  open(device);
  device.window().resize(380, 520);
  screens::show_feedback_dialog(&device.window(), device.app().feedback);
  app_pictures::settle();
  for (const auto* button : device.window().findChildren<QPushButton*>()) {
    if (button->text() != t_.submitFeedback()) continue;
    // The visible region leaves out what the parents cut off, so it equals the whole button just
    // when no part is scrolled away.
    const QRect seen = button->visibleRegion().boundingRect();
    EXPECT_EQ(seen, button->rect());
    return;
  }
  FAIL() << "there is no such button";
}

class WidthChanges : public QObject {
 public:
  int changes = 0;

  // Counts and lets each event through by returning false. A change of height is left out: text
  // wraps anew when the width changes.
  bool eventFilter(QObject*, QEvent* event) override {
    if (event->type() != QEvent::Resize) return false;
    const auto* resize = static_cast<QResizeEvent*>(event);
    changes += resize->size().width() != resize->oldSize().width() ? 1 : 0;
    return false;
  }
};

TEST_F(Screens, ShowWhatIsBeingWrittenInTheFeedback) {
  for (const QSize size : {QSize(900, 680), QSize(380, 520)}) {
    Device device(Owner::consumer);
    open(device);
    device.window().resize(size);
    screens::show_feedback_dialog(&device.window(), device.app().feedback);
    app_pictures::settle();
    auto& area = *device.window().findChild<QPlainTextEdit*>();
    area.setFocus();
    WidthChanges widths;
    // On the viewport, because the text is laid out to its width, and a scroll bar that comes and
    // goes would change that width without changing the area's.
    area.viewport()->installEventFilter(&widths);
    for (int line = 1; line <= 12; ++line) {
      QTest::keyClicks(&area, "words");
      // One resize can lead to another through the layouts around it, so a single round of events
      // might end halfway.
      for (int step = 0; step < 5; ++step) QApplication::processEvents();
      // The cursor's rectangle is relative to the viewport and the visible region to the area, so
      // it is moved by the viewport's place before the two are compared.
      const QRect cursor = area.cursorRect().translated(area.viewport()->pos());
      EXPECT_EQ(area.visibleRegion() & cursor, QRegion(cursor)) << "in line " << line;
      // A maximum of 0 means that the area has grown as high as its text, and has nothing to
      // scroll itself.
      EXPECT_EQ(area.verticalScrollBar()->maximum(), 0) << "only the form scrolls";
      QTest::keyClick(&area, Qt::Key_Return);
    }
    EXPECT_EQ(widths.changes, 0) << "the whole text was laid out anew";
    // Chinese and Thai letters can make lines higher than Latin ones, so a height taken from the
    // number of lines alone would be too small.
    area.insertPlainText(QString("words ").repeated(200) + QString("漢字 สวัสดี\n").repeated(20));
    app_pictures::settle();
    EXPECT_EQ(area.verticalScrollBar()->maximum(), 0) << "also with higher letters";
    // Less width means more wrapped lines, and the height has to follow without anything being
    // typed.
    device.window().resize(size - QSize(40, 0));
    app_pictures::settle();
    EXPECT_EQ(area.verticalScrollBar()->maximum(), 0) << "also when it becomes narrower";

    for (auto* field : device.window().findChildren<QLineEdit*>()) field->setText("no address");
    focus(device, t_.submitFeedback());
    press_key(device, Qt::Key_Return);
    EXPECT_EQ(focused(device), "Email: Valid email required");
    // The form was scrolled down to the button, and has to come back up to the field that is
    // wrong.
    EXPECT_FALSE(device.window().focusWidget()->visibleRegion().isEmpty());
  }
}

TEST_F(Screens, DoNotRunAwayWhileTheMouseSelects) {
  Device device(Owner::consumer);
  open(device);
  screens::show_feedback_dialog(&device.window(), device.app().feedback);
  app_pictures::settle();
  auto& area = *device.window().findChild<QPlainTextEdit*>();
  // Far more lines than the window can show, so the form has room to scroll.
  area.setPlainText(QString("words\n").repeated(500));
  area.setFocus();
  app_pictures::settle();
  // This and the page below are found by counting parents, so a change to the nesting of the
  // dialog has to be followed here. With another nesting the cast gives null.
  QWidget* form = area.parentWidget()->parentWidget();
  int scrolled = 0;
  auto* page = qobject_cast<QScrollArea*>(form->parentWidget()->parentWidget()->parentWidget());
  QObject::connect(page->verticalScrollBar(), &QScrollBar::valueChanged, [&] { ++scrolled; });

  QWindow* window = device.window().windowHandle();
  const QRect seen = area.visibleRegion().boundingRect();
  const auto place = [&](int x, int y) { return area.mapTo(&device.window(), QPoint(x, y)); };
  const QPoint start = place(50, seen.center().y());
  // Five pixels below the visible part of the text, with the button held: the place at which a
  // selection makes the form scroll.
  const QPoint below = place(50, seen.bottom() + 5);
  QTest::mousePress(window, Qt::LeftButton, {}, start);
  QElapsedTimer time;
  time.start();
  for (int move = 0; move < 50; ++move) {
    // Moves one pixel to and fro, because a mouse that stays at one point would give no new event.
    QTest::mouseMove(window, below + QPoint(move % 2, 0));
    for (int step = 0; step < 5; ++step) QApplication::processEvents();
  }
  EXPECT_TRUE(wait_until([&] { return scrolled > 0; }));
  // At most one step for each tenth of a second, and one more for the step at the start: after 250
  // milliseconds that is 250 / 100 + 1, or 3. The fifty moves must not each add a step.
  EXPECT_LE(scrolled, time.elapsed() / 100 + 1);
  QTest::mouseRelease(window, Qt::LeftButton, {}, below);
}

TEST_F(Screens, HaveTabComeToABannerWhereItStands) {
  Device device(Owner::organization);
  open(device);
  device.tell(daemon_status::Connected());
  device.daemon().tell(vayl_ipc::update::GuildReauth{});
  app_pictures::settle();
  focus(device, t_.navigation_home_label());
  // One Tab is enough to leave the navigation, as it stops at one entry there and not at each of
  // them.
  press_key(device, Qt::Key_Tab);
  EXPECT_EQ(focused(device), "Re-authenticate");
}

TEST_F(Screens, LeaveTheFeedbackByItsOwnButton) {
  Device device(Owner::consumer);
  open(device);
  screens::show_feedback_dialog(&device.window(), device.app().feedback);
  ASSERT_EQ(app_pictures::go_to({"", Owner::consumer, {t_.cancel()}}, device.window()), "");
  // Waits, since the dialog need not be gone at the moment its button is pressed.
  EXPECT_TRUE(wait_until([&] { return count(device, t_.feedbackDialog_title()) == 0; }));
}

// With the test clock, for what takes minutes. No task goes on while Qt handles its events.
class LongWait : public gui_testing::GuiTest {};

// Runs as one task that keeps the device and sleeps between its checks, so the app's own waiting
// goes on in those sleeps.
async::Task<> wait_for_a_registration_that_does_not_load() {
  Device device(Owner::organization);
  device.window().show();
  device.daemon().registration =
      std::unexpected(vayl_ipc::IpcError::of(vayl_ipc::IpcStatus::StorageError));
  const auto mentions = [&](const QString& text) {
    QApplication::processEvents();  // shows what has been put into the window
    return std::ranges::any_of(device.window().findChildren<QLabel*>(), [&](auto* shown) {
      // Part of the text is enough here, unlike in shows(), so that a mention within a longer
      // sentence is found too.
      return shown->isVisible() && shown->text().contains(text);
    });
  };
  co_await async::sleep(std::chrono::seconds(1));
  device.daemon().tell(DaemonStatus(
      daemon_status::Unable{daemon_status::RegistrationMissing{registration::DaemonStartup()}}));
  const auto& t = texts::current();
  // After five minutes the app still asks for patience. After two more, seven in all, it has given
  // up and shows advice, so the change comes somewhere between the two.
  co_await async::sleep(std::chrono::minutes(5));
  EXPECT_TRUE(mentions(t.settingThingsUpOnlyTakesMoment()));
  co_await async::sleep(std::chrono::minutes(2));
  EXPECT_TRUE(mentions(t.startPage_registrationNotLoaded_message()));
  EXPECT_FALSE(mentions(t.accountInformation())) << "there is no way to that page";
}

TEST_F(LongWait, EndsWithAdviceThatCanBeFollowed) {
  // The test clock jumps ahead when the tasks have nothing to do but sleep, so the minutes pass at
  // once.
  async::Runtime({.test_clock = true}).block_on(wait_for_a_registration_that_does_not_load());
}

// With the long words of German.
class NarrowScreens : public Screens {
 protected:
  NarrowScreens() { texts::follow_preferences({{"de"}}); }
  // The language is shared by the whole program, and the tests that follow expect the usual one.
  ~NarrowScreens() override { texts::follow_preferences({}); }

  static void open(Device& device) {
    // Starts at the usual size and then shrinks, so the pages also have to adapt to a window that
    // is made smaller.
    Screens::open(device);
    device.window().resize(380, 520);
    app_pictures::settle();
  }
};

TEST_F(NarrowScreens, ShowTheWholeSignIn) {
  Device device(Owner::nobody);
  device.daemon().calls.get_current_organization = [] { return answer<std::string>("acme"); };
  // With the organisation fixed by the settings there is nothing to choose, and the app opens the
  // sign-in by itself.
  device.daemon().settings.organization_locked = true;
  open(device);
  ASSERT_EQ(device.desktop().sign_in_window.opened.size(), 1u);
  // Content that is wider than its viewport would have to be scrolled sideways to be read.
  for (const auto* area : device.window().findChildren<QScrollArea*>())
    EXPECT_LE(area->widget()->width(), area->viewport()->width());
}

// Texts that have less height than their lines.
std::vector<std::string> find_squeezed(const QWidget& window) {
  std::vector<std::string> found;
  for (const QWidget* widget : window.findChildren<QWidget*>()) {
    const auto* text = dynamic_cast<const components::Text*>(widget);
    // Asks each text how high it wants to be at the width it has. One that needs 60 pixels at its
    // present width and got 40 is cut off, and is listed by its words, so that a failure names it.
    if (text && text->isVisible() && text->hasHeightForWidth() &&
        text->height() < text->heightForWidth(text->width()))
      found.push_back(text->text().toStdString());
  }
  return found;
}

TEST_F(NarrowScreens, HaveRoomForEveryError) {
  using namespace daemon_status;
  using enum registration::RegistrationInvalidatedReason;
  const auto invalidated = [](registration::RegistrationInvalidatedReason reason) {
    return UnableReason(RegistrationMissing{registration::Invalidated{reason}});
  };
  Device device(Owner::consumer);
  open(device);
  // The errors follow each other in one window, so a text that keeps the height of the error
  // before it is found as well. Among them are some with long names put into the sentence.
  for (const UnableReason& reason :
       {UnableReason(HappyEyeballsFailed()), UnableReason(CaptivePortalTimedOut()),
        UnableReason(InsufficientSystemResource{SystemResource::Disk}),
        UnableReason(Port53Bound{{"a-resolver-of-some-company", "another"}}),
        UnableReason(LocalPolicyFileFailedToParse()), invalidated(ServiceTokenMismatch),
        invalidated(ApiMismatch)}) {
    device.daemon().tell(DaemonStatus(Unable{reason}));
    app_pictures::settle();
    EXPECT_EQ(find_squeezed(device.window()), std::vector<std::string>());
  }
}

}  // namespace
}  // namespace screens
