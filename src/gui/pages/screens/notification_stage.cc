/*
 * Builds the stage that asks for permission to show notifications: a picture, two texts and one
 * button above the footer. A press disables the button and starts a task, which waits for the
 * host's reply and then calls the callback that the stage was given. The notifications are held by
 * reference and must outlive the stage.
 */
#include "async/spawn.h"
#include "components/keep_focus.h"
#include "screens/footer.h"
#include "screens/stage_parts.h"

namespace screens {

using namespace components;

namespace {

constexpr int widest_stage = 480;

class NotificationStage : public QWidget {
 public:
  NotificationStage(host::Notifications& notifications, std::function<void()> done)
      : notifications_(notifications), done_(std::move(done)) {
    const auto& t = texts::current();
    auto* allow = new Button(t.notificationsAllowLabel(), ButtonVariant::Primary, ButtonSize::Lg);
    on_click(allow, [this, allow] {
      // Before the task starts, so that a second press cannot ask again and replace the handle of
      // a request that is still open.
      allow->setEnabled(false);
      asking_ = async::spawn_local("permission for notifications", ask());
    });
    allow->setMaximumWidth(widest_stage);
    auto* content = new QWidget;
    content->setLayout(column(
        {row({Stretch{}, artwork::picture_view(artwork::Picture::NotificationRequest), Stretch{}}),
         Gap{32},
         (new Text(t.keepUpDate(), theme::heading30.sized(28, 36)))->align(Qt::AlignCenter),
         Gap{16},
         (new Text(t.allowNotificationsStayUpdatedChangesCould(),
                   theme::body16.in(theme::secondary_text)))
             ->align(Qt::AlignCenter)}));
    auto* page = column({row({artwork::logo_with_title(), Stretch{}}),
                         Gap{12},
                         {make_centred_page(content, widest_stage), 1},
                         Gap{16},
                         row({Stretch{}, {allow, 100}, Stretch{}}),
                         Gap{24},
                         make_footer()});
    page->setContentsMargins(24, 20, 24, 16);
    setLayout(page);
    // Names the control that gets the keyboard when the stage is shown, so that Return answers at
    // once.
    set_main_control(this, allow);
  }

 private:
  async::Task<> ask() {
    // The result is not looked at: the user goes on in the same way after a yes and after a no.
    co_await notifications_.ask_for_permission();
    const auto done = done_;  // this goes with the stage
    done();
  }

  host::Notifications& notifications_;
  std::function<void()> done_;
  async::TaskHandle<> asking_;
};

}  // namespace

QWidget* make_notification_stage(host::Notifications& notifications, std::function<void()> done) {
  return new NotificationStage(notifications, std::move(done));
}

}  // namespace screens
