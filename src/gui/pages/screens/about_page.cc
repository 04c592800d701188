/*
 * Builds the about page from three parts: a version card with an update button, a list of legal
 * links, and cards that describe the product. The link rows and the feature cards share
 * make_link_button(), which opens a help path through the host. The version card and the feature
 * cards follow the app's state and show or hide their widgets as settings and connectivity change.
 * Their handlers hold references into that state.
 */
#include "screens/about_page.h"

#include "components/button.h"
#include "components/copy_text.h"
#include "components/follow.h"
#include "components/page.h"
#include "components/paint.h"
#include "components/surface.h"
#include "components/surface_rows.h"
#include "product/version.h"
#include "screens/links.h"
#include "theme/current.h"

namespace screens {

using namespace components;
using artwork::Icon;

namespace {

// The handler keeps the bare pointer and reads it at a later click, so path must stay valid as
// long as the button. The callers here pass string literals, which live for the whole program; the
// buffer of a temporary string would dangle.
Button* make_link_button(host::Host& host, const QString& name, const char* path) {
  auto* button = new Button(Icon::ArrowOutline, name, ButtonVariant::Ghost, ButtonSize::Sm);
  on_click(button, [&host, path] { open_link(host, help_link(path)); });
  return button;
}

// An icon in a frame, as the cards have it.
class FramedIcon : public QWidget {
 public:
  explicit FramedIcon(Icon icon) : icon_(icon) {
    // The padding counts twice, once per side: an icon of 24 with a padding of 8 would give a side
    // of 40. paintEvent() insets by the same amount, so the two must change together.
    constexpr int side = artwork::icon_lg + 2 * theme::spacing.space8;
    setFixedSize(side, side);
  }

 protected:
  void paintEvent(QPaintEvent*) override {
    QPainter painter(this);
    // Colours and radius are fetched at each paint and not stored, so a repaint uses the current
    // theme.
    const auto& colors = theme::colors();
    paint_box(painter, rect(), {.border = colors.border.base, .radius = theme::radius().base});
    constexpr int inset = theme::spacing.space8;
    artwork::paint(painter, icon_, rect().adjusted(inset, inset, -inset, -inset),
                   colors.text.primary, layoutDirection());
  }

 private:
  Icon icon_;
};

// The cards that tell what the product does. Those that do not fit the connection are hidden.
class FeatureCards : public QWidget {
 public:
  explicit FeatureCards(app_state::AppState& app) : app_(app) {
    const auto& t = texts::current();
    product_ = make_card(Icon::ProductOutline, t.vaylFastPrivateConnection(),
                         t.encryptsAllTrafficDeviceFasterMore(), "/vayl-for-desktop");
    post_quantum_ = make_card(Icon::PostQuantumOutline, t.protectedPostQuantumCryptography(),
                              t.futureProofTrafficAgainstQuantumDecryption(), "/pq-vayl");
    auto* cards = column({product_, post_quantum_});
    cards->setSpacing(16);
    setLayout(cards);
    // update_cards() uses both cards, so they are made before the subscriptions. Two sources are
    // followed because the second card depends on the settings and on connectivity.
    settings_ = app.status.state().follow([this](auto&) { update_cards(); });
    connectivity_ = app.connectivity.state().follow_changes([this](auto&) { update_cards(); });
  }

 private:
  QWidget* make_card(Icon icon, const QString& title, const QString& subtitle, const char* path) {
    auto* words = make_header({.title = title,
                               .subtitle = subtitle,
                               .trailing = make_link_button(app_.host, title, path),
                               .below = 0});
    auto* header = new QWidget;
    header->setLayout(row({new FramedIcon(icon), Gap{theme::spacing.space12}, {words, 1}}));
    return new Surface(header);
  }

  // Decides from the latest state of both sources, whichever of them changed. Until settings
  // arrive, mode is empty: the product card shows and the post-quantum card does not.
  void update_cards() {
    const auto& settings = app_.status.state()->setting_data;
    const auto mode =
        settings ? std::optional(settings->app_settings.operation_mode) : std::nullopt;
    // An empty optional differs from any value, so an unknown mode counts as one that shows the
    // card.
    product_->setVisible(mode != vayl_ipc::OperationMode::PostureOnly);
    // Needs all three: post-quantum enabled, a known mode, and a mode that uses the tunnel. The
    // check of mode must stand before the dereference.
    post_quantum_->setVisible(app_.connectivity.state()->post_quantum_enabled && mode &&
                              repositories::uses_tunnel(*mode));
  }

  app_state::AppState& app_;
  QWidget *product_, *post_quantum_;
  state::Following settings_, connectivity_;
};

// An administrator may have forbidden updates.
QWidget* make_version_card(app_state::AppState& app) {
  const auto& t = texts::current();
  const auto version = QString::fromUtf8(product::version);
  auto* check = new Button(t.aboutPage_checkForUpdate_button(), ButtonVariant::Secondary);
  on_click(check, [&app] { app.host.updater.check_for_updates(false); });
  auto* card =
      new Surface(nullptr, actions_right_row(t.aboutPage_version_label(),
                                             new CopyableText(version, theme::body14), {check}));
  follow(card, app.settings.state(), [check](const settings_keeper::SettingsState& state) {
    // Hidden as well while the settings are unknown, so the button does not appear first and
    // vanish once a ban is read.
    check->setVisible(state.settings && state.settings->app_settings.allow_updates);
  });
  return card;
}

}  // namespace

QWidget* make_about_page(app_state::AppState& app) {
  const auto& t = texts::current();
  // Captures by reference, which is fine because it is called only within this function. The label
  // serves both as the row's title and as the name of its icon button.
  const auto link_row = [&](const QString& label, const char* path) {
    return make_header(
        {.title = label, .trailing = make_link_button(app.host, label, path), .below = 0});
  };
  auto* links =
      new SurfaceList({link_row(t.aboutPage_privacyPolicy_link(), "/application-privacy-policy"),
                       link_row(t.aboutPage_termsOfService_link(), "/application-terms"),
                       link_row(t.aboutPage_thirdPartyLicenses_link(), "/vayl-3rdparty-licenses")});
  return make_page(t.navigation_about_label(),
                   {make_version_card(app), links, new FeatureCards(app)});
}

}  // namespace screens
