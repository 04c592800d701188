#pragma once

#include <QComboBox>
#include <QPointer>
#include <QWidget>
#include <functional>
#include <optional>

#include "components/text.h"

namespace components {

struct ComboboxGroup {
  QString label;
  QStringList items;

  friend bool operator==(const ComboboxGroup&, const ComboboxGroup&) = default;
};

// Picks one of several texts from a list that opens below it, or above where there is no room.
// Options are numbered through all groups. The list opens by a click, the space bar, Return or an
// arrow key; the arrow keys move in it, Return picks, Escape closes.
class Combobox : public QWidget {
 public:
  static constexpr int usual_width = 280;

  enum class ItemText { Ellipsis, EllipsisWithTooltip, Whole };
  using Filter = std::function<bool(int option, const QString& query)>;

  // `label` stands above the field. Without one, `set_name` names it for screen readers.
  explicit Combobox(const QString& label = {}, const QString& hint = {}, QWidget* parent = nullptr);

  void set_options(const QStringList& options);
  void set_groups(const std::vector<ComboboxGroup>& groups);
  void set_name(const QString& name);
  // Fills the width that the parent offers, in place of `usual_width`.
  void expand();
  void set_item_text(ItemText text) { item_text_ = text; }

  // Puts a search field over the list, once it has that many options. Without a filter, options
  // that contain the words match, whatever the case. `nothing_found` stands in place of the list
  // when none does.
  void make_searchable(const QString& search_hint, const QString& nothing_found, Filter filter = {},
                       int least_options = 0);

  // The choice as the owner knows it. Once it is set, a pick does not change what is shown: the
  // owner sets it anew when the change is made. Without it the field shows the last pick.
  void set_value(std::optional<int> option);
  std::optional<int> shown_option() const;
  void on_pick(std::function<void(int option)> callback) { picked_ = std::move(callback); }

  void open();
  void close();
  bool is_open() const;

 protected:
  void resizeEvent(QResizeEvent* event) override;

 private:
  friend class ComboboxField;
  struct List;

  void pick(int option);
  void show_value();
  void update_tooltip();

  std::vector<ComboboxGroup> groups_;  // one without a label when there are none
  QString hint_;
  QString search_hint_;
  QString nothing_found_;
  Filter filter_;
  std::optional<int> searchable_from_;  // this number of options
  ItemText item_text_ = ItemText::Ellipsis;
  std::optional<int> value_;
  std::optional<int> last_pick_;
  std::function<void(int)> picked_;
  Text* label_;
  class ComboboxField* field_;
  QPointer<QWidget> list_;  // while it is open
};

}  // namespace components
