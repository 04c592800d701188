/*
 * Goes through all visits once for each language and checks that no words are cut off in a window
 * of 380 by 520. For each visit it widens the window, goes to the page, narrows the window, looks
 * for clipped words and removes the dialog; home and connectivity pages are then checked again in
 * several daemon states. The visits of a registered owner share one Device, so each has to leave
 * the window fit for the next. Language, theme and layout direction belong to the whole process,
 * so the fixture sets and restores them.
 */
#include <gmock/gmock.h>

#include <QApplication>
#include <QCheckBox>
#include <QLabel>
#include <QLineEdit>

#include "app_pictures/clipping.h"
#include "app_pictures/visits.h"
#include "components/modal.h"
#include "components/toast.h"
#include "desktop/task_loop.h"
#include "gui_testing/fixture.h"
#include "texts/language.h"
#include "texts/localizations.h"
#include "theme/current.h"

namespace app_pictures {
namespace {

using namespace daemon_status;
using testing::IsEmpty;

template <class Kind>
void remove(const QWidget& window) {
  // findChildren() returns a list of its own, so deleting a child does not disturb the loop. Being
  // direct children, none of them goes away with another.
  for (QWidget* part : window.findChildren<QWidget*>(Qt::FindDirectChildrenOnly))
    if (dynamic_cast<Kind*>(part)) delete part;
}

class Languages : public gui_testing::GuiTest, public testing::WithParamInterface<std::string> {
 protected:
  Languages() {
    texts::follow_preferences({{GetParam()}});
    // Set before a test makes its windows, so that they are laid out in this direction from the
    // start.
    if (texts::current().is_right_to_left()) QApplication::setLayoutDirection(Qt::RightToLeft);
  }
  ~Languages() override {
    // Whatever stayed set here would reach the next test in the same process.
    texts::follow_preferences({});
    theme::apply(theme::variant_of(theme::Theme::Moru, theme::Brightness::Light));
    QApplication::setLayoutDirection(Qt::LeftToRight);
  }

  static void show(Device& device, Owner owner) {
    device.window().setUpdatesEnabled(false);  // nobody looks, and it takes time
    device.window().resize(900, 680);
    device.window().show();
    // As in the app, where the pages are made before the theme changes to that of their owner.
    if (owner != Owner::nobody)
      ASSERT_EQ(go_to({"", owner, {texts::current().navigation_home_label()}}, device.window()),
                "");
    theme::apply(
        theme::variant_of(owner == Owner::consumer ? theme::Theme::Vayl : theme::Theme::Moru,
                          theme::Brightness::Light));
  }

  static void expect_all_words(Device& device) {
    // settle() would take at least 600 ms, and this runs for every page and state in every
    // language.
    for (int step = 0; step < 10; ++step) QApplication::processEvents();
    remove<components::Toast>(device.window());  // they are on their way
    EXPECT_THAT(find_clipped(device.window()), IsEmpty());
  }

  // The feedback form sends the logs of whoever leaves the choice ticked.
  static void expect_choice_and_field_in_sight(const QWidget& window) {
    // The box is found by its words in the current language.
    const auto is_choice = [](const QCheckBox* box) {
      return box->text() == QString(texts::current().shareDebugInformation());
    };
    const auto boxes = window.findChildren<QCheckBox*>();
    const auto choice = std::ranges::find_if(boxes, is_choice);
    ASSERT_NE(choice, boxes.end());
    const auto* field = window.findChild<QWidget*>("feedback form")->findChild<QLineEdit*>();
    // The visible region leaves out what a scroll area or the window hides, so a field that is
    // scrolled halfway out has a smaller rectangle than its own.
    for (const QWidget* part : std::initializer_list<const QWidget*>{*choice, field})
      EXPECT_EQ(part->visibleRegion().boundingRect(), part->rect());
  }

  static bool shows(Device& device, const QString& words) {
    return std::ranges::any_of(device.window().findChildren<QLabel*>(), [&](const QLabel* label) {
      return label->isVisible() && label->text().contains(words);
    });
  }

  desktop::TaskLoop tasks_;
};

TEST_P(Languages, ShowAllWordsInTheSmallestWindow) {
  const std::vector<DaemonStatus> states = {
      Disconnected(), Unable{ConnectivityCheckFailed{}}, Unable{RegistrationMissing{}},
      Connecting{ValidatingProxyConfiguration{}}, Connected()};
  for (const Owner owner : {Owner::nobody, Owner::consumer, Owner::organization}) {
    // emplace() destroys the old device before it makes the next, so there is one app at a time.
    std::optional<Device> opened;
    for (const Visit& visit : visits()) {
      if (visit.owner != owner) continue;
      SCOPED_TRACE(visit.name);
      // The onboarding does not always lead back.
      if (!opened || owner == Owner::nobody) show(opened.emplace(owner), owner);
      Device& device = *opened;
      // The visit before left the window at 380, where the navigation may not show the names that
      // go_to() presses.
      device.window().resize(900, 680);
      QApplication::processEvents();
      ASSERT_EQ(go_to(visit, device.window()), "");
      if (visit.name.ends_with("diagnostics")) {  // where much depends on the width
        // "AMS" comes from the tunnel statistics that Device answers with. Once it is in sight,
        // that answer has arrived and its words can be measured.
        ASSERT_TRUE(wait_until([&] { return shows(device, "AMS"); }));
        expect_all_words(device);
      }
      device.window().resize(380, 520);
      expect_all_words(device);
      if (visit.name == "feedback") expect_choice_and_field_in_sight(device.window());
      // The device is kept for the next visit, over which an open dialog would still lie.
      remove<components::Modal>(device.window());
      // The endings take in both owners: "home" and "organization-home" go on to the states,
      // "settings" does not.
      if (!visit.name.ends_with("home") && !visit.name.ends_with("connectivity")) continue;
      for (const DaemonStatus& state : states) {
        SCOPED_TRACE(state.index());
        device.tell(state);
        expect_all_words(device);
        // On the home page even the texts that may end in an ellipsis have to fit.
        if (visit.name.ends_with("home")) EXPECT_THAT(find_shortened(device.window()), IsEmpty());
      }
    }
  }
}

std::vector<std::string> all_languages() {
  std::vector<std::string> names;
  for (const texts::Language& language : texts::languages()) names.emplace_back(language.name);
  return names;
}

// The language becomes the end of the test's name, so a filter can pick out a single one.
INSTANTIATE_TEST_SUITE_P(, Languages, testing::ValuesIn(all_languages()),
                         [](const auto& language) { return language.param; });

}  // namespace
}  // namespace app_pictures
