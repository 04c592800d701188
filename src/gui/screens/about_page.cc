/*
 * Builds the scrolling page with the version, links to legal texts and cards about the product.
 * The page is put together once, and afterwards only the visibility of the cards changes, as
 * `Cards` follows the settings and the connectivity state. The links all open through the host, by
 * way of the same kind of button.
 */
#include "screens/about_page.h"

#include <QScrollArea>

#include "components/button.h"
#include "components/copy_text.h"
#include "components/layout.h"
#include "components/surface.h"
#include "components/surface_rows.h"
#include "product/version.h"
#include "screens/links.h"

namespace screens {

using namespace components;
using artwork::Icon;

namespace {

// The button keeps the reference and the bare pointer, not copies. The host must outlive it, and
// `path` must too, which the string literals passed in this file do.
Button* make_link_button(host::Host& host, const QString& name, const char* path) {
  auto* button = new Button(Icon::ArrowOutline, name, ButtonVariant::Ghost, ButtonSize::Sm);
  on_click(button, [&host, path] { open_link(host, help_link(path)); });
  return button;
}

// One of the cards that tell what the product does. They follow the connection.
class Cards : public QWidget {
 public:
  explicit Cards(app_state::AppState& app) : app_(app) {
    const auto& t = texts::current();
    product_ = make_card(Icon::ProductOutline, t.vaylFastPrivateConnection(),
                         t.encryptsAllTrafficDeviceFasterMore(), "/vayl-for-desktop");
    post_quantum_ = make_card(Icon::PostQuantumOutline, t.protectedPostQuantumCryptography(),
                              t.futureProofTrafficAgainstQuantumDecryption(), "/pq-vayl");
    auto* cards = column({product_, post_quantum_});
    cards->setSpacing(16);
    setLayout(cards);
    // Both cards must exist before the following begins, since `update_cards` uses their pointers
    // without a check.
    settings_ = app.status.state().follow([this](auto&) { update_cards(); });
    connectivity_ = app.connectivity.state().follow_changes([this](auto&) { update_cards(); });
  }

 private:
  QWidget* make_card(Icon icon, const QString& title, const QString& subtitle, const char* path) {
    return new Surface(make_header({.icon = icon,
                                    .icon_side = artwork::icon_lg,
                                    .title = title,
                                    .subtitle = subtitle,
                                    .trailing = make_link_button(app_.host, title, path),
                                    .below = 0}));
  }

  // Reads both states afresh, whichever of them changed. While no settings are known, `mode` is
  // empty: the product card shows, because empty differs from `PostureOnly`, and the post-quantum
  // card stays hidden, because it needs a known mode that uses the tunnel.
  void update_cards() {
    const auto& settings = app_.status.state()->setting_data;
    const auto mode =
        settings ? std::optional(settings->app_settings.operation_mode) : std::nullopt;
    product_->setVisible(mode != vayl_ipc::OperationMode::PostureOnly);
    post_quantum_->setVisible(app_.connectivity.state()->post_quantum_enabled && mode &&
                              repositories::uses_tunnel(*mode));
  }

  app_state::AppState& app_;
  QWidget *product_, *post_quantum_;
  // Members go before the child widgets do, so no update can reach a card that is already deleted.
  state::Following settings_, connectivity_;
};

}  // namespace

QWidget* make_about_page(app_state::AppState& app) {
  const auto& t = texts::current();
  const auto link_row = [&](const QString& label, const char* path) {
    return actions_right_row(label, new QWidget, {make_link_button(app.host, label, path)});
  };
  // The length is passed along, so the version need not end in a null character.
  const auto version = QString::fromUtf8(product::version.data(), product::version.size());
  auto* content = new QWidget;
  auto* page =
      column({new Text(t.navigation_about_label(), theme::heading24), Gap{12},
              new Surface(nullptr, simple_row(t.aboutPage_version_label(),
                                              new CopyableText(version, theme::body14))),
              Gap{16},
              new SurfaceList(
                  {link_row(t.aboutPage_privacyPolicy_link(), "/application-privacy-policy"),
                   link_row(t.aboutPage_termsOfService_link(), "/application-terms"),
                   link_row(t.aboutPage_thirdPartyLicenses_link(), "/vayl-3rdparty-licenses")}),
              Gap{16}, new Cards(app), Stretch{}});
  page->setContentsMargins(32, 24, 32, 24);
  // Qt wants the layout in place before `setWidget`, or the content may not show.
  content->setLayout(page);
  auto* scroll = new QScrollArea;
  scroll->setFrameShape(QFrame::NoFrame);
  // Lets the content take the width of the view instead of keeping its own size.
  scroll->setWidgetResizable(true);
  // Keeps the Tab key from stopping at the scroll area itself.
  scroll->setFocusPolicy(Qt::NoFocus);
  scroll->setWidget(content);
  return scroll;
}

}  // namespace screens
