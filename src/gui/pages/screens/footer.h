#pragma once

#include <QWidget>

namespace screens {

// The version and the notice of the company, under the home screen and the onboarding.
QWidget* make_footer();

}  // namespace screens
