#pragma once

#include "theme/text_style.h"
#include "theme/variants.h"

class QPalette;

// The theme variant in force. Components read it whenever they paint and keep nothing of it, so
// that a change reaches all of them: each widget is repainted and gets a `QEvent::PaletteChange`.
// For the thread of the GUI.
namespace theme {

const ThemeVariant& current();
inline const ColorTokens& colors() { return current().colors; }
inline const Radius& radius() { return current().radius; }

// Loads the fonts. Call it once there is a QApplication, before any text is measured.
void load_fonts();

// Changes the look of the whole app at once.
void apply(const ThemeVariant& variant);

// The same over 200 ms, as when the system changes from light to dark. At once while nobody sees
// it.
void change_to(const ThemeVariant& variant);

// The colours by which Qt's own widgets are drawn.
QPalette palette_of(const ColorTokens& colors);

}  // namespace theme
