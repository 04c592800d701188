/*
 * Describes the app's own links, comboboxes and dialogs to screen readers. Qt asks the installed
 * factory for an interface to an object; the interface then reads the widget's state on demand and
 * turns actions into calls on the widget.
 */
#include "components/accessibility.h"

#include <QAccessibleWidget>

#include "components/combobox_field.h"
#include "components/link.h"
#include "components/modal.h"

namespace components {
namespace {

class AccessibleLink : public QAccessibleWidget {
 public:
  // The name is the text that the link has when the interface is made.
  explicit AccessibleLink(Link* link) : QAccessibleWidget(link, QAccessible::Link, link->text()) {}

  QStringList actionNames() const override { return {pressAction()}; }
  void doAction(const QString& action) override {
    // A disabled link ignores the press, whatever click() would do.
    if (action == pressAction() && widget()->isEnabled()) static_cast<Link*>(widget())->click();
  }
};

// Qt names a combobox after its value.
class AccessibleCombobox : public QAccessibleWidget {
 public:
  explicit AccessibleCombobox(ComboboxField* field)
      : QAccessibleWidget(field, QAccessible::ComboBox) {}

  // Only the value is answered here; the name and the rest come from the base class.
  QString text(QAccessible::Text kind) const override {
    return kind == QAccessible::Value ? field().currentText() : QAccessibleWidget::text(kind);
  }
  QAccessible::State state() const override {
    QAccessible::State state = QAccessibleWidget::state();
    state.expandable = true;
    state.expanded = field().is_open();
    return state;
  }
  QStringList actionNames() const override { return {showMenuAction(), pressAction()}; }
  void doAction(const QString& action) override {
    // Both actions open the list, unknown ones do nothing.
    if (actionNames().contains(action)) field().showPopup();
  }

 private:
  ComboboxField& field() const { return *static_cast<ComboboxField*>(widget()); }
};

}  // namespace

void install_accessibility() {
  QAccessible::installFactory([](const QString&, QObject* object) -> QAccessibleInterface* {
    if (auto* link = dynamic_cast<Link*>(object)) return new AccessibleLink(link);
    if (auto* field = dynamic_cast<ComboboxField*>(object)) return new AccessibleCombobox(field);
    if (auto* dialog = dynamic_cast<Modal*>(object))
      return new QAccessibleWidget(dialog, QAccessible::Dialog);
    // Null leaves the object to Qt's other factories.
    return nullptr;
  });
}

}  // namespace components
