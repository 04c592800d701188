/*
 * Tries the validators first as plain functions on short texts, then drives shown `Input` widgets
 * with simulated keys. The widget tests cover when an error appears and goes, which edits reach
 * the callback of `on_change`, and what Return hands to that of `on_submit`.
 */
#include "components/input.h"

#include <QAccessible>

#include "gui_testing/fixture.h"

namespace components {
namespace {

TEST(Validators, SayWhatIsWrong) {
  const Validator required = validators::required("missing");
  const Validator email = validators::email("no address");
  const Validator digits = validators::digits_only("no number");
  // Empty text passes the address and digit checks, so a field that may stay blank needs no
  // exception; only `required` turns it down. Outer spaces count as part of the text for those
  // two.
  const struct {
    const Validator& validator;
    const char* text;
    bool valid;
  } cases[] = {
      {required, "", false},
      {required, " \t", false},
      {required, " a ", true},
      {email, "", true},
      {email, "ann@example.com", true},
      {email, "ann@localhost", true},
      {email, "o'neill@example.com", true},
      {email, "ann@-example.com", false},
      {email, "ann@example-.com", false},
      {email, " ann@example.com", false},
      {email, "ann@example.com\n", false},
      {email, "ann", false},
      {digits, "", true},
      {digits, "007", true},
      {digits, "7a", false},
      {digits, " 7", false},
  };
  // A validator's result is false when it finds nothing wrong, so `!` turns it into "valid".
  for (const auto& [validator, text, valid] : cases) EXPECT_EQ(!validator(text), valid) << text;
  // The first problem in the list wins: "ann" passes `required` and is stopped by `email`. An
  // empty list objects to nothing.
  EXPECT_EQ(validators::compose({required, email})("  "), "missing");
  EXPECT_EQ(validators::compose({required, email})("ann"), "no address");
  EXPECT_FALSE(validators::compose({})("anything"));
}

class Inputs : public gui_testing::GuiTest {};

TEST_F(Inputs, AreCheckedAtEachChangeOnceTheyWereWrong) {
  auto* input = show(new Input("Team"));
  input->set_validator(validators::required("missing"));
  input->setFocus();
  type(" ");
  EXPECT_FALSE(input->has_error()) << "nobody has asked yet";
  EXPECT_FALSE(input->validate());
  EXPECT_TRUE(input->has_error());
  EXPECT_EQ(input->field().accessibleDescription(), "missing");
  // The text is now " a", which is no longer blank, and this change alone takes the error away
  // without another `validate()`.
  type("a");
  EXPECT_FALSE(input->has_error());
}

TEST_F(Inputs, TellOfAllChangesButTheirOwners) {
  QStringList told;
  auto* input = show(new Input("Team"));
  input->on_change([&](const QString& text) { told.push_back(text); });
  input->set_text("acme");
  auto* accessible = QAccessible::queryAccessibleInterface(&input->field());
  accessible->setText(QAccessible::Value, "globex");
  input->setFocus();
  // Puts the cursor behind "globex", so that the next key extends the text.
  press(Qt::Key_End);
  type("2");
  EXPECT_EQ(told, QStringList({"globex", "globex2"}));
}

TEST_F(Inputs, SubmitByReturn) {
  QString submitted;
  auto* input = show(new Input("Team"));
  input->on_submit([&](const QString& text) { submitted = text; });
  input->setFocus();
  type("acme");
  press(Qt::Key_Return);
  EXPECT_EQ(submitted, "acme");
}

}  // namespace
}  // namespace components
