#pragma once

namespace desktop_session {

// Whether somebody blends the windows with what lies behind them. Else their transparent parts are
// black. Can change at any moment.
bool blends_windows();

}  // namespace desktop_session
