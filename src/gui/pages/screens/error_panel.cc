/*
 * Lays out what went wrong with the connection: an icon, the title, the message, the code to copy,
 * a link to more and the actions the caller allows. Everything is fixed when the panel is built;
 * only the line about a running attempt is switched on and off later. The actions arrive as
 * functions, and an empty one for solving or disconnecting means that its button is not made.
 */
#include "screens/error_panel.h"

#include "components/button.h"
#include "components/copy_text.h"
#include "components/flow.h"
#include "components/keep_focus.h"
#include "components/layout.h"
#include "components/link.h"
#include "components/scrolling_text.h"
#include "components/surface.h"
#include "components/text.h"
#include "texts/localizations.h"

namespace screens {

using namespace components;

namespace {

constexpr int widest = 520;
// A longer message scrolls within this height instead of pushing the buttons down.
constexpr int highest_message = 150;

// The order matters: the constructor takes the first button as the panel's main control, so
// solving comes before disconnecting.
std::vector<Button*> make_actions(const home::ErrorMapping& error, const ErrorActions& actions) {
  const auto& t = texts::current();
  std::vector<Button*> buttons;
  if (actions.solve) {
    auto* solve = new Button(
        error.is_login_action ? t.homePage_logIn_button() : t.homePage_retryConnection_button(),
        ButtonVariant::Primary, ButtonSize::Lg);
    on_click(solve, actions.solve);
    buttons.push_back(solve);
  }
  if (actions.disconnect) {
    auto* disconnect =
        new Button(t.disconnect(), ButtonVariant::SecondaryDestructive, ButtonSize::Lg);
    on_click(disconnect, actions.disconnect);
    buttons.push_back(disconnect);
  }
  return buttons;
}

}  // namespace

ErrorPanel::ErrorPanel(const home::ErrorMapping& error, const ErrorActions& actions)
    : attempt_(new Text(texts::current().homePage_status_connecting(),
                        theme::body14.in(theme::secondary_text))) {
  using artwork::Icon;
  attempt_->align(Qt::AlignCenter);
  QSizePolicy keeps_its_room = attempt_->sizePolicy();
  // The hidden line keeps its space, so that `show_attempt` does not shift the buttons under the
  // pointer.
  keeps_its_room.setRetainSizeWhenHidden(true);
  attempt_->setSizePolicy(keeps_its_room);
  attempt_->hide();
  const auto danger = [](const theme::ColorTokens& colors) { return colors.text.danger; };
  auto* learn_more = new Button(texts::current().learnMore(), ButtonVariant::Ghost);
  learn_more->set_icon(Icon::ArrowExternalLink2Outline, Button::Side::End);
  on_click(learn_more, actions.learn_more);

  auto* help = new WrapRow(theme::spacing.space8, theme::spacing.space8, WrapRow::Lines::centred);
  help->addWidget(new ClipboardText(QString::fromStdString(error.code)));
  help->addWidget(learn_more);

  const auto buttons = make_actions(error, actions);
  auto* line = new WrapRow(theme::spacing.space8, theme::spacing.space8, WrapRow::Lines::centred);
  for (Button* button : buttons) line->addWidget(button);
  // With neither action allowed, "Learn more" takes this part, as it is made for every error.
  Button* first = buttons.empty() ? learn_more : buttons.front();
  first->setAccessibleDescription(error.title);
  set_main_control(this, first);

  auto* content = new QWidget;
  // In a wide window the panel stops growing here, and the stretches on both sides take up the
  // rest.
  content->setMaximumWidth(widest);
  content->setLayout(
      column({Stretch{},
              row({Stretch{},
                   icon_view(error.code == "QZ_NO_NETWORK" ? Icon::WifiOff : Icon::AttentionOutline,
                             32, danger),
                   Stretch{}}),
              Gap{12}, (new Text(error.title, theme::heading24.in(danger)))->align(Qt::AlignCenter),
              Gap{8},
              new ScrollingText((new Paragraph(error.message, {}, theme::body16))->center(),
                                highest_message),
              Gap{16}, help, Gap{8}, attempt_, Gap{8}, line}));
  setLayout(row({Stretch{}, Piece(content, 100), Stretch{}}));
}

void ErrorPanel::show_attempt(bool is_trying) { attempt_->setVisible(is_trying); }

}  // namespace screens
