/*
 * Holds the app's main pages in a stack and switches between them. Wide windows navigate by a
 * drawer and narrow ones by a bar whose button opens a menu; both end in `go_to`. The list of
 * destinations feeds the stack, the drawer and the menu, so one index means the same page in all
 * three.
 */
#include "screens/app_page.h"

#include <QStackedWidget>

#include "artwork/pictures.h"
#include "components/button.h"
#include "components/layout.h"
#include "components/menu.h"
#include "screens/about_page.h"
#include "screens/banner_stack.h"
#include "screens/connectivity_page.h"
#include "screens/home_page.h"
#include "screens/profile_page.h"
#include "settings_screen/settings_page.h"

namespace screens {

using namespace components;

namespace {

constexpr int widest_without_drawer = 500;
// Must match the place of the home page in `destinations_`, which is filled in the constructor.
constexpr int home = 0;

}  // namespace

AppPage::AppPage(app_state::AppState& app) : app_(app), pages_(new QStackedWidget) {
  const auto& t = texts::current();
  auto* settings = settings_screen::make_settings_page(app);
  // The index is looked up at the click, not here, where the stack is still empty. Settings comes
  // third, so it finds 2.
  const auto open_settings = [this, settings] { go_to(pages_->indexOf(settings)); };
  destinations_ = {
      {t.navigation_home_label(), artwork::Icon::HomeOutline, new HomePage(app, open_settings)},
      {t.navigation_connectivity_label(), artwork::Icon::NetworkOutline,
       make_connectivity_page(app)},
      {t.navigation_settings_label(), artwork::Icon::GearOutline, settings},
      {t.navigation_profile_label(), artwork::Icon::PersonOutline, make_profile_page(app)},
      {t.navigation_about_label(), artwork::Icon::InfoOutline, make_about_page(app)}};
  for (const Destination& destination : destinations_) pages_->addWidget(destination.page);
  drawer_ = new NavigationDrawer(destinations_, [this](int index) { go_to(index); });
  bar_ = make_bar();
  auto* update = new BannerStack(app.banners, {shell::Banner::package_update}, open_settings);
  update->setContentsMargins(24, 16, 24, 0);
  setLayout(row({drawer_, Piece(column({bar_, update, Piece(pages_, 1)}), 1)}));
  // Needs the filled stack and the drawer, so it comes after both.
  go_to(home);
  tunnel_ = app.tunnel.state().follow([this](auto&) { update_attention(); });
  reauth_ = app.reauth.state().follow_changes([this](auto&) { update_attention(); });
}

QWidget* AppPage::make_bar() {
  auto* button = new Button(artwork::Icon::Hamburger2Outline,
                            texts::current().navigation_expandMenu_tooltip());
  on_click(button, [this] { open_menu(); });
  menu_button_ = button;
  auto* bar = new QWidget;
  auto* line = row({button, Gap{8}, artwork::logo_view(), Stretch{}});
  line->setContentsMargins(12, 8, 12, 0);
  bar->setLayout(line);
  return bar;
}

void AppPage::open_menu() {
  std::vector<MenuItem> items;
  // Each entry captures its own number when it is made, 0 for the first and 4 for the last, so
  // later steps of the counter do not change it.
  for (int index = 0; const Destination& destination : destinations_)
    items.push_back({destination.label, destination.icon, [this, at = index++] { go_to(at); }});
  const bool is_reversed = layoutDirection() == Qt::RightToLeft;
  // The menu grows towards the start of the line from the corner that it is given.
  constexpr int menu_width = 200;
  // With a button 40 wide, the corner is at x = 200, or at 40 - 200 = -160 from right to left. The
  // menu thus lines up with the button's left edge in the first case and its right edge in the
  // second.
  const QPoint corner(is_reversed ? menu_button_->width() - menu_width : menu_width,
                      menu_button_->height() + 4);
  open_menu_at(menu_button_, menu_button_->mapToGlobal(corner), items);
}

void AppPage::go_to(int destination) {
  pages_->setCurrentIndex(destination);
  drawer_->select(destination);
}

void AppPage::update_attention() {
  // Either cause alone marks the home entry, and the mark goes only when both have ended.
  drawer_->show_attention(home, app_.tunnel.state()->is<daemon_status::Unable>() ||
                                    app_.reauth.state()->reauth_required);
}

void AppPage::resizeEvent(QResizeEvent*) {
  // Exactly 500 still counts as narrow. One of the drawer and the bar is visible, never both.
  const bool is_narrow = width() <= widest_without_drawer;
  drawer_->setVisible(!is_narrow);
  bar_->setVisible(is_narrow);
}

}  // namespace screens
