#include "components/menu.h"

#include <QMenu>

#include "components/style.h"
#include "theme/current.h"

namespace components {

void open_menu_at(QWidget* owner, QPoint corner, const std::vector<MenuItem>& items) {
  auto* menu = new QMenu(owner);
  menu->setAttribute(Qt::WA_DeleteOnClose);
  menu->setAttribute(Qt::WA_NoMouseReplay);  // a click on its button closes it for good
  // A screen reader triggers an item and leaves its menu open.
  QObject::connect(menu, &QMenu::triggered, menu, &QWidget::close);
  menu->setMinimumWidth(theme::spacing.space128 + 2 * menu_shadow_room);
  for (const auto& item : items) {
    if (item.destructive && !menu->isEmpty()) menu->addSeparator();
    const auto& text = theme::colors().text;
    auto* action = menu->addAction(
        artwork::themed(item.icon, item.destructive ? text.danger : text.primary), item.label);
    action->setProperty(destructive_property, item.destructive);
    // The owner may replace itself, so the menu closes first.
    QObject::connect(action, &QAction::triggered, owner, item.press, Qt::QueuedConnection);
  }
  const int left = owner->layoutDirection() == Qt::LeftToRight
                       ? corner.x() - menu->sizeHint().width() + menu_shadow_room
                       : corner.x() - menu_shadow_room;
  menu->popup({left, corner.y() + theme::spacing.space4 - menu_shadow_room});
}

}  // namespace components
