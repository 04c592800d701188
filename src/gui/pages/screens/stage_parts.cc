/*
 * Supplies the pieces from which stage pages are put together: a centring, scrolling frame, a
 * header, buttons, a spinner and a paragraph ending in a help link. Each function returns a new
 * widget without a parent, which the caller has to place. Callbacks are stored in the widgets, so
 * whatever they refer to must live as long.
 */
#include "screens/stage_parts.h"

#include "components/flow.h"
#include "components/spinner.h"

namespace screens {

using namespace components;

namespace {

constexpr int least_button_width = 85;
constexpr int least_width_with_margins = 480;

}  // namespace

// Returns the scroll area around the content, not the content itself. With side margins of 32, an
// area 700 wide leaves 636, so content limited to 560 is centred in it; an area 500 wide leaves it
// at most 436.
QWidget* make_centred_page(QWidget* content, int widest) {
  content->setMaximumWidth(widest);
  auto* page = new QWidget;
  auto* layout = row({Stretch{}, Piece(content, 100), Stretch{}});
  page->setLayout(column({Stretch{}, layout, Stretch{}}));
  auto* scroll = new QScrollArea;
  scroll->setFrameShape(QFrame::NoFrame);
  // Lets the page grow to the whole area, without which the outer stretches would have no room to
  // centre in.
  scroll->setWidgetResizable(true);
  scroll->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  scroll->setFocusPolicy(Qt::NoFocus);
  scroll->setWidget(page);
  arrange_by_width(scroll, least_width_with_margins, [layout](bool is_wide) {
    const int side = is_wide ? 32 : 0;
    layout->setContentsMargins(side, 16, side, 16);
  });
  return scroll;
}

QWidget* make_stage_header(artwork::Picture picture, const QString& title,
                           const QString& subtitle) {
  auto* header = new QWidget;
  header->setLayout(
      column({row({Stretch{}, artwork::picture_view(picture, {232, 140}), Stretch{}}), Gap{32},
              (new Text(title, theme::heading24))->align(Qt::AlignCenter), Gap{8},
              (new Text(subtitle, theme::body16.in(strong_text)))->align(Qt::AlignCenter)}));
  return header;
}

Button* make_stage_button(const QString& label, ButtonVariant variant,
                          std::function<void()> press) {
  auto* button = new Button(label, variant);
  button->setMinimumWidth(least_button_width);
  on_click(button, std::move(press));
  return button;
}

QWidget* make_spinner() {
  return new Spinner(20, [](const theme::ColorTokens& colors) { return colors.text.primary; });
}

// The link's words are passed twice, at the end of the text and as the link, so both must come
// from the same string.
QWidget* make_learn_more(host::Host& host, const QString& text) {
  const QString more = texts::current().learnMore();
  auto* paragraph =
      new Paragraph(text + ' ' + more, {{more, [&host] { open_link(host, help_link("/enroll")); }}},
                    theme::body12.in(theme::secondary_text));
  return paragraph->center();
}

}  // namespace screens
