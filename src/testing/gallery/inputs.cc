/*
 * Builds the gallery's section of inputs: filled, empty, wrong, disabled, focused, hovered, a
 * search field and a larger area.
 */
#include "components/input.h"

#include "gallery/page.h"

namespace gallery {

using namespace components;

QWidget* make_inputs() {
  auto* filled = new Input("Team name", "your-team");
  filled->set_text("acme");
  auto* wrong = new Input("E-mail address", "you@example.com");
  wrong->set_text("somebody@");
  wrong->set_validator(
      validators::email("Enter a complete e-mail address, such as you@example.com."));
  // The text was set before the validator, so the check is asked for here; "somebody@" has no
  // domain and fails it.
  wrong->validate();
  auto* off = new Input("Proxy port", "4000");
  off->set_text("4000");
  auto* focused = new Input("Has the keyboard", "Type here");
  // The name goes to the inner field, not to the Input around it.
  focused->field().setObjectName("focus");
  auto* area =
      new InputArea("What happened?", "Tell us what you did, and what you expected instead.");
  return section(
      "Inputs",
      {row({{filled, 1}, Gap{24}, {new Input("Empty", "your-team"), 1}}),
       row({{wrong, 1}, Gap{24}, {disabled(off), 1}}),
       row({{focused, 1}, Gap{24}, {hovered(new Input("Small", "Hint", InputSize::Sm)), 1}}),
       Input::search("Search virtual networks"), area});
}

}  // namespace gallery
