/*
 * Lays out the main window's content: a navigation drawer beside a stack of pages, with an update
 * banner above the pages. One index names a destination in both the drawer and the stack, and
 * go_to() keeps the two in step. In a narrow window resizeEvent() moves the same drawer into a
 * slide-in panel and shows a bar with a button that opens it. Subscriptions to the app's state
 * keep the drawer's warning and its help entry current.
 */
#include "screens/app_page.h"

#include <QStackedWidget>

#include "artwork/pictures.h"
#include "components/button.h"
#include "components/keep_focus.h"
#include "components/layout.h"
#include "diagnostics_screen/page.h"
#include "screens/about_page.h"
#include "screens/banner_stack.h"
#include "screens/connectivity_page.h"
#include "screens/feedback_dialog.h"
#include "screens/home_page.h"
#include "screens/profile_page.h"
#include "settings_screen/settings_page.h"

namespace screens {

using namespace components;

namespace {

constexpr int widest_without_drawer = 500;
// The position of the home page in destinations_. It must change if that list is reordered.
constexpr int home = 0;
constexpr auto drawer_key = "navigation_drawer";  // "narrow" if the user has narrowed it

}  // namespace

AppPage::AppPage(app_state::AppState& app) : app_(app), pages_(new QStackedWidget) {
  const auto& t = texts::current();
  auto* settings = settings_screen::make_settings_page(app);
  // The index is looked up at the time of the call, since the page joins the stack only further
  // down. A changed order of destinations therefore does not break it.
  const auto open_settings = [this, settings] { go_to(pages_->indexOf(settings)); };
  destinations_ = {
      {t.navigation_home_label(), artwork::Icon::HomeOutline, new HomePage(app, open_settings)},
      {t.navigation_connectivity_label(), artwork::Icon::NetworkOutline,
       make_connectivity_page(app)},
      {t.navigation_diagnostics_label(), artwork::Icon::ActivityOutline,
       new diagnostics_screen::DiagnosticsPage(app)},
      {t.navigation_settings_label(), artwork::Icon::GearOutline, settings},
      {t.navigation_profile_label(), artwork::Icon::PersonOutline, make_profile_page(app)},
      {t.navigation_about_label(), artwork::Icon::InfoOutline, make_about_page(app)}};
  // Added in the list's order, which makes stack indexes equal drawer indexes.
  for (const Destination& destination : destinations_) pages_->addWidget(destination.page);
  drawer_ = new NavigationDrawer(destinations_, [this](int index) { go_to(index); });
  // Restored before the callback is set, so that restoring does not write to the storage. A value
  // other than "narrow", or none, gives the wide drawer.
  drawer_->narrow(app.host.storage.get_string(drawer_key) == "narrow");
  drawer_->on_narrowed([&app](bool is_narrow) {
    app.host.storage.set_string(drawer_key, is_narrow ? "narrow" : "wide");
  });
  bar_ = make_bar();
  auto* update = new BannerStack(app.banners, {shell::Banner::package_update}, open_settings);
  update->setContentsMargins(24, 16, 24, 0);
  auto* page = new QWidget;
  page->setLayout(column({bar_, update, Piece(pages_, 1)}));
  setLayout(row({drawer_, Piece(page, 1)}));
  slide_in_ = new SlideIn(this, page);
  bar_->hide();
  set_main_control(this, drawer_);
  // Uses pages_, drawer_ and slide_in_, so it must come after all three are made.
  go_to(home);
  trouble_ = app.trouble.state().follow([this](auto&) { update_attention(); });
  feedback_ = app.feedback.state().follow(
      [this](const feedback::FeedbackState& state) { show_feedback_entry(state); });
  reauth_ = app.reauth.state().follow_changes([this](auto&) { update_attention(); });
}

QWidget* AppPage::make_bar() {
  auto* button = new Button(artwork::Icon::Hamburger2Outline,
                            texts::current().navigation_expandMenu_tooltip());
  // slide_in_ is still unset when the bar is built; it is read only at a click.
  on_click(button, [this] { slide_in_->open(); });
  auto* bar = new QWidget;
  auto* line = row({button, Gap{8}, artwork::logo_view(), Stretch{}});
  line->setContentsMargins(12, 8, 12, 0);
  bar->setLayout(line);
  set_main_control(bar, button);
  return bar;
}

void AppPage::go_to(int destination) {
  pages_->setCurrentIndex(destination);
  drawer_->select(destination);
  // In a narrow window the panel would otherwise stay over the page just chosen.
  slide_in_->close();
}

void AppPage::show_feedback_entry(const feedback::FeedbackState& state) {
  using feedback::FeedbackSupportStatus;
  const auto& t = texts::current();
  QString label;
  if (state.support.kind == FeedbackSupportStatus::form) label = t.navigation_shareFeedback_label();
  if (state.support.kind == FeedbackSupportStatus::link) label = t.navigation_support_label();
  // The exchange stores the new label and yields the old one, so the drawer is touched only when
  // the label differs. Going from form to link changes it; a second form state does not. Other
  // kinds of support leave the label empty.
  if (std::exchange(feedback_label_, label) != label)
    drawer_->show_action(label, artwork::Icon::ChatOutline, [this] { ask_for_help(); });
}

void AppPage::ask_for_help() {
  // Reads the kind at the click, so the action fits the current state and not the one in which the
  // entry was made.
  if (app_.feedback.state()->support.kind == feedback::FeedbackSupportStatus::link) {
    app_.feedback.open_support_url();
  } else {
    show_feedback_dialog(this, app_.feedback);
  }
}

void AppPage::update_attention() {
  const auto& t = texts::current();
  QString reason;
  if (app_.reauth.state()->reauth_required) reason = t.sessionExpiredClickSignBack();
  // Comes second on purpose of order: if a new sign-in is needed and there is trouble too, the
  // trouble's text replaces the other. With neither, the reason is empty.
  if (app_.trouble.state()->reason) reason = t.unableConnect();
  drawer_->show_attention(home, reason);
}

void AppPage::resizeEvent(QResizeEvent*) {
  const bool is_narrow = width() <= widest_without_drawer;
  // The drawer's parent tells the present layout, so no separate flag can disagree with it. A
  // width of 500 is narrow and 501 is wide; resizing from 700 to 600 changes nothing and returns
  // here.
  if (is_narrow == (drawer_->parentWidget() == slide_in_)) return;
  // Noted before the move, because hiding or reparenting a widget can take the focus from it.
  const QWidget* focused = window()->focusWidget();
  const bool was_in_navigation = drawer_->isAncestorOf(focused) || bar_->isAncestorOf(focused);
  bar_->setVisible(is_narrow);
  drawer_->slide(is_narrow);
  if (is_narrow) {
    layout()->removeWidget(drawer_);
    slide_in_->take(drawer_);
  } else {
    slide_in_->release();
    // The cast holds because the constructor sets a row as the layout. Index 0 puts the drawer
    // back before the page.
    static_cast<QBoxLayout*>(layout())->insertWidget(0, drawer_);
    drawer_->lower();  // it comes before the page, also for a screen reader
  }
  set_main_control(this, is_narrow ? bar_ : drawer_);
  // Only focus that was in the navigation is moved to its new form; a user typing in a page keeps
  // the place.
  if (was_in_navigation) focus_main_control(this);
}

}  // namespace screens
