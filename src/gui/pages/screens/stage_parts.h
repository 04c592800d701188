// Widgets that the stages of the onboarding have in common.

#pragma once

#include <QScrollArea>

#include "artwork/pictures.h"
#include "components/button.h"
#include "components/keep_focus.h"
#include "components/layout.h"
#include "components/link.h"
#include "components/text.h"
#include "screens/links.h"
#include "screens/stages.h"

namespace screens {

inline constexpr theme::ColorOf strong_text = [](const theme::ColorTokens& colors) {
  return colors.text.strong;
};

// A page that scrolls when it has too little room, and is centred when it has more.
QWidget* make_centred_page(QWidget* content, int widest);

// A picture over a title and a line below it.
QWidget* make_stage_header(artwork::Picture picture, const QString& title, const QString& subtitle);

components::Button* make_stage_button(const QString& label, components::ButtonVariant variant,
                                      std::function<void()> press);

// Turns while something is under way.
QWidget* make_spinner();

// A small centred text with a link to the maker's page about enrolling.
QWidget* make_learn_more(host::Host& host, const QString& text);

}  // namespace screens
