#pragma once

class QApplication;

namespace components {

// Gives the app its look: fonts, the style of Qt's own widgets, and the ring around the control
// that has the keyboard. Also guards all widgets against stray double clicks. Call it once, then
// `theme::apply` with the variant to begin with.
void install_look(QApplication& application);

// Menus have this much room around them, for their shadow.
inline constexpr int menu_shadow_room = 10;
// A scroll bar with this property has a thumb at least so long.
inline constexpr const char* least_thumb_property = "least_thumb";
// An action with this property is drawn in red.
inline constexpr const char* destructive_property = "destructive";
// A disabled action with this property tells something, and is not one that cannot be chosen now.
inline constexpr const char* informative_property = "informative";

}  // namespace components
