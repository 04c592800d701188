/*
 * Describes the app's own widgets to screen readers. A factory picks an interface by the class of
 * the object; the interface reads the state from the live widget at each question and passes
 * actions on to the widget, so that they run like a user's own. Links inside a paragraph are no
 * objects, so the paragraph's interface makes and owns theirs. The factory has to be installed
 * before anybody asks for these widgets, since Qt keeps the interface that it has once made for an
 * object.
 */
#include "components/accessibility.h"

#include <QAccessibleWidget>
#include <QPointer>
#include <QScrollArea>

#include "components/combobox_field.h"
#include "components/disclosure.h"
#include "components/link.h"
#include "components/modal.h"
#include "components/picture.h"

namespace components {
namespace {

class AccessibleLink : public QAccessibleWidget {
 public:
  explicit AccessibleLink(Link* link) : QAccessibleWidget(link, QAccessible::Link, link->text()) {}

  QStringList actionNames() const override { return {pressAction()}; }
  void doAction(const QString& action) override {
    if (action == pressAction() && widget()->isEnabled()) static_cast<Link*>(widget())->click();
  }
};

// A link within a sentence, which is no widget.
class AccessibleInlineLink : public QAccessibleInterface, public QAccessibleActionInterface {
 public:
  // The number is the position in the paragraph's links(), not a lasting identity: if the links
  // are replaced, the same interface speaks for whichever link now stands there.
  AccessibleInlineLink(Paragraph* text, int number) : text_(text), number_(number) {}

  // A screen reader may hold on to this after the paragraph is gone or has fewer links. With two
  // links left, number 2 is no longer valid.
  bool isValid() const override { return text_ && number_ < std::ssize(text_->links()); }
  // There is no QObject behind a link, so Qt cannot find this interface by one; the paragraph
  // registers it by an id instead.
  QObject* object() const override { return nullptr; }
  QAccessibleInterface* parent() const override {
    return QAccessible::queryAccessibleInterface(text_);
  }
  QAccessibleInterface* child(int) const override { return nullptr; }
  QAccessibleInterface* childAt(int, int) const override { return nullptr; }
  int childCount() const override { return 0; }
  int indexOfChild(const QAccessibleInterface*) const override { return -1; }
  QString text(QAccessible::Text kind) const override {
    // Validity is tested first, because link() reads the list without a check.
    return kind == QAccessible::Name && isValid() ? link().text : QString();
  }
  void setText(QAccessible::Text, const QString&) override {}
  // The area of the whole paragraph stands in for that of the link.
  QRect rect() const override { return parent()->rect(); }
  QAccessible::Role role() const override { return QAccessible::Link; }
  QAccessible::State state() const override {
    // Starts from the paragraph's state, so that a disabled or hidden text has disabled or hidden
    // links.
    QAccessible::State state = parent()->state();
    state.focusable = true;
    state.focused = text_->focused_link() == number_;
    return state;
  }

  // Qt asks here for the action side of the interface. Without this answer the link could be read
  // out but not pressed.
  void* interface_cast(QAccessible::InterfaceType type) override {
    return type == QAccessible::ActionInterface ? static_cast<QAccessibleActionInterface*>(this)
                                                : nullptr;
  }
  QStringList actionNames() const override { return {pressAction()}; }
  void doAction(const QString& action) override {
    // Tested at the moment of the action, since the links may have changed after the reader
    // learned of this one.
    if (action != pressAction() || !isValid() || !text_->isEnabled()) return;
    const auto open = link().open;  // it may replace the links
    if (open) open();
  }
  QStringList keyBindingsForAction(const QString&) const override { return {}; }

 private:
  // Callers must have checked isValid().
  const InlineLink& link() const { return text_->links()[static_cast<std::size_t>(number_)]; }

  QPointer<Paragraph> text_;
  int number_;
};

// Shows the text as one static text with a child for each link. The children are made on demand
// and live until this interface goes.
class AccessibleParagraph : public QAccessibleWidget {
 public:
  explicit AccessibleParagraph(Paragraph* text)
      : QAccessibleWidget(text, QAccessible::StaticText) {}
  // Qt drops the interface of a QObject along with the object. These have none, so they would stay
  // registered for good.
  ~AccessibleParagraph() override {
    for (const QAccessible::Id link : links_) QAccessible::deleteAccessibleInterface(link);
  }

  int childCount() const override { return static_cast<int>(paragraph().links().size()); }
  QAccessibleInterface* child(int index) const override {
    // Also catches what focusChild() passes on when the focused link is not a valid position.
    if (index < 0 || index >= childCount()) return nullptr;
    // Fills the list without gaps: if link 2 is asked for first, 0 and 1 are made too, so the
    // position in links_ is the number of the link. When the links become fewer, the surplus
    // entries stay and report themselves invalid.
    while (std::ssize(links_) <= index)
      links_.push_back(QAccessible::registerAccessibleInterface(
          new AccessibleInlineLink(&paragraph(), static_cast<int>(links_.size()))));
    return QAccessible::accessibleInterface(links_[static_cast<std::size_t>(index)]);
  }
  // Pointers can be compared because child() returns the same registered interface each time. The
  // search may create interfaces on its way.
  int indexOfChild(const QAccessibleInterface* child) const override {
    for (int index = 0; index < childCount(); ++index)
      if (this->child(index) == child) return index;
    return -1;
  }
  QAccessibleInterface* focusChild() const override { return child(paragraph().focused_link()); }
  // Whoever points at the text hears the text: Qt does not tell where in it the links are.
  QAccessibleInterface* childAt(int, int) const override { return nullptr; }

 private:
  Paragraph& paragraph() const { return *static_cast<Paragraph*>(widget()); }

  // Mutable, as child() is const in Qt's interface yet fills the list.
  mutable std::vector<QAccessible::Id> links_;  // those that somebody has asked for
};

// Stands for every button that is on or off. Qt would have a screen reader set the state, of which
// nobody is told as of a click: the control would show something that its owner does not know.
class AccessibleToggle : public QAccessibleWidget {
 public:
  // The role is settled when the interface is made, so autoExclusive has to be set before that.
  explicit AccessibleToggle(QAbstractButton* button)
      : QAccessibleWidget(
            button, button->autoExclusive() ? QAccessible::RadioButton : QAccessible::CheckBox) {}

  QString text(QAccessible::Text kind) const override {
    const QString text = QAccessibleWidget::text(kind);
    // Falls back to the button's own text where Qt finds no name.
    return kind == QAccessible::Name && text.isEmpty() ? button().text() : text;
  }
  QAccessible::State state() const override {
    QAccessible::State state = QAccessibleWidget::state();
    state.checkable = true;
    state.checked = button().isChecked();
    return state;
  }
  QStringList actionNames() const override {
    if (!widget()->isEnabled()) return {};
    // The toggle comes before the actions that Qt offers, which are still passed to Qt.
    return QStringList{toggleAction()} + QAccessibleWidget::actionNames();
  }
  void doAction(const QString& action) override {
    if (action != toggleAction()) return QAccessibleWidget::doAction(action);
    // A click emits the button's signals, so the owner learns of it. On a disabled button click()
    // does nothing.
    button().click();
  }

 private:
  QAbstractButton& button() const { return *static_cast<QAbstractButton*>(widget()); }
};

// Qt names a combobox after its value. Here that is the description: of a control with this role no
// desktop asks for the value, unless that is a number.
class AccessibleCombobox : public QAccessibleWidget {
 public:
  explicit AccessibleCombobox(ComboboxField* field)
      : QAccessibleWidget(field, QAccessible::ComboBox) {}

  QString text(QAccessible::Text kind) const override {
    const bool is_choice = kind == QAccessible::Value || kind == QAccessible::Description;
    // The name and all other kinds of text remain Qt's.
    return is_choice ? field().currentText() : QAccessibleWidget::text(kind);
  }
  QAccessible::State state() const override {
    QAccessible::State state = QAccessibleWidget::state();
    state.expandable = true;
    state.expanded = field().is_open();
    return state;
  }
  QStringList actionNames() const override { return {showMenuAction(), pressAction()}; }
  void doAction(const QString& action) override {
    // Both actions open the list; any other name is ignored.
    if (actionNames().contains(action)) field().showPopup();
  }

 private:
  ComboboxField& field() const { return *static_cast<ComboboxField*>(widget()); }
};

class AccessibleDisclosure : public QAccessibleWidget {
 public:
  explicit AccessibleDisclosure(Disclosure* line)
      : QAccessibleWidget(line, QAccessible::Button, line->accessibleName()) {}

  QAccessible::Role role() const override {
    // Asked for each time, overriding the role given to the constructor, because a line may gain
    // or lose the ability to expand.
    return line().can_expand() ? QAccessible::Button : QAccessible::Grouping;
  }
  QAccessible::State state() const override {
    QAccessible::State state = QAccessibleWidget::state();
    state.expandable = line().can_expand();
    state.expanded = line().is_expanded();
    return state;
  }
  QStringList actionNames() const override {
    return line().can_expand() ? QStringList{pressAction()} : QStringList();
  }
  void doAction(const QString& action) override {
    // A line that cannot expand offers no action, so a press requested all the same is ignored.
    if (actionNames().contains(action)) line().click();
  }

 private:
  Disclosure& line() const { return *static_cast<Disclosure*>(widget()); }
};

class AccessiblePicture : public QAccessibleWidget {
 public:
  explicit AccessiblePicture(Picture* picture) : QAccessibleWidget(picture) {}

  QAccessible::Role role() const override {
    // A picture without a name is not announced as a graphic. A name set later changes the role at
    // the next question.
    return widget()->accessibleName().isEmpty() ? QAccessible::Client : QAccessible::Graphic;
  }
};

}  // namespace

void install_accessibility() {
  // Qt passes the class name as well, which is not needed here. A null result leaves the object to
  // the other factories and to Qt.
  QAccessible::installFactory([](const QString&, QObject* object) -> QAccessibleInterface* {
    if (auto* link = dynamic_cast<Link*>(object)) return new AccessibleLink(link);
    if (auto* text = dynamic_cast<Paragraph*>(object)) return new AccessibleParagraph(text);
    if (auto* field = dynamic_cast<ComboboxField*>(object)) return new AccessibleCombobox(field);
    if (auto* line = dynamic_cast<Disclosure*>(object)) return new AccessibleDisclosure(line);
    if (auto* picture = dynamic_cast<Picture*>(object)) return new AccessiblePicture(picture);
    // Comes after the app's own classes, or one of them that is a checkable button would be taken
    // for a plain toggle. A button has to be checkable before its interface is first asked for.
    if (auto* button = qobject_cast<QAbstractButton*>(object); button && button->isCheckable())
      return new AccessibleToggle(button);
    // Qt's own reads past its children when a scroll bar goes while a screen reader asks for it.
    if (auto* area = dynamic_cast<QScrollArea*>(object))
      return new QAccessibleWidget(area, QAccessible::Client);
    if (auto* dialog = dynamic_cast<Modal*>(object))
      return new QAccessibleWidget(dialog, QAccessible::Dialog);
    return nullptr;
  });
}

}  // namespace components
