/*
 * Builds a centred line with the version, which can be copied, a thin divider and the legal
 * notice.
 */
#include "screens/footer.h"

#include <QDate>
#include <QPainter>

#include "components/copy_text.h"
#include "components/layout.h"
#include "components/paint.h"
#include "product/version.h"
#include "texts/localizations.h"
#include "theme/current.h"

namespace screens {

using namespace components;

namespace {

class Divider : public QWidget {
 public:
  Divider() { setFixedSize(1, 12); }

 private:
  void paintEvent(QPaintEvent*) override {
    QPainter painter(this);
    paint_line(painter, rect(), theme::colors().border.subtle);
  }
};

}  // namespace

QWidget* make_footer() {
  const auto version = QString::fromUtf8(product::version.data(), product::version.size());
  // The year is read once, so a footer that stays open over New Year keeps the old one.
  auto* notice = new Text(texts::current().legalNotice(QDate::currentDate().year()),
                          theme::body12.in(theme::secondary_text));
  auto* line = row({Stretch{}, new CopyableText(version), Gap{8}, new Divider, Gap{8},
                    notice->limit_lines(1), Stretch{}});
  // Without this the items would fill the height of the row, and the texts of different height
  // would not share a middle.
  for (int i = 0; i < line->count(); ++i) line->itemAt(i)->setAlignment(Qt::AlignVCenter);
  auto* footer = new QWidget;
  footer->setLayout(line);
  return footer;
}

}  // namespace screens
