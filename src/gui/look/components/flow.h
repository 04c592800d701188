#pragma once

#include <QLayout>
#include <functional>
#include <memory>
#include <vector>

// Layouts whose lines depend on the width that there is.
namespace components {

class Flow : public QLayout {
 public:
  void addItem(QLayoutItem* item) override { items_.emplace_back(item); }
  int count() const override { return static_cast<int>(items_.size()); }
  QLayoutItem* itemAt(int index) const override;
  QLayoutItem* takeAt(int index) override;
  Qt::Orientations expandingDirections() const override { return {}; }
  bool hasHeightForWidth() const override { return true; }
  int heightForWidth(int width) const override;
  QSize minimumSize() const override;
  void setGeometry(const QRect& place) override;

 protected:
  explicit Flow(int gap) : gap_(gap) { setContentsMargins(0, 0, 0, 0); }

  // Gives each item its place in a room of this width, and returns the height of all.
  using Place = std::function<void(QLayoutItem& item, const QRect& place)>;
  virtual int arrange(int width, const Place& place) const = 0;
  std::vector<QLayoutItem*> shown_items() const;

  int gap_;

 private:
  std::vector<std::unique_ptr<QLayoutItem>> items_;
};

// Cards of one width, in as many columns as the function says for the width of all.
class TileGrid : public Flow {
 public:
  using Columns = int (*)(int width);
  TileGrid(Columns columns, int gap) : Flow(gap), columns_(columns) {}
  QSize sizeHint() const override { return minimumSize(); }

 private:
  int arrange(int width, const Place& place) const override;
  Columns columns_;
};

// Pieces one after the other, like words. `spread` has each line reach from end to end, `trailing`
// has it end where lines end, and `centred` has it stand in the middle.
class WrapRow : public Flow {
 public:
  enum class Lines { ragged, spread, trailing, centred };
  WrapRow(int gap, int line_gap, Lines lines = Lines::ragged)
      : Flow(gap), line_gap_(line_gap), lines_(lines) {}
  QSize sizeHint() const override;

 private:
  int arrange(int width, const Place& place) const override;
  int line_gap_;
  Lines lines_;
};

// Calls back whenever the widget gets at least so wide, or less, and once at its first size. Its
// content does not keep it from getting narrow.
void arrange_by_width(QWidget* widget, int least_wide, std::function<void(bool is_wide)> arrange);

// Does all layouts that are due. Qt does them level by level, and may paint in between: call this
// after a change that concerns several levels, and nobody sees it half done.
void finish_layouts();

}  // namespace components
