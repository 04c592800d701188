#pragma once

#include <QWidget>
#include <vector>

#include "feedback/feedback_logic.h"

namespace screens {

// The form in which people write to the help desk, unless it is open already: any web page can ask
// for it by a link, as often as it likes. `context` is any widget of the window; the logic outlives
// it.
void show_feedback_dialog(QWidget* context, feedback::FeedbackLogic& logic);

// Tells the user what became of their feedback, whether or not the form is still open, and opens
// the form when a link asks for it.
std::vector<state::Following> follow_feedback(QWidget* context, feedback::FeedbackLogic& logic);

}  // namespace screens
