#include "screens/footer.h"

#include <QDate>

#include "components/copy_text.h"
#include "components/divider.h"
#include "components/layout.h"
#include "product/version.h"
#include "texts/localizations.h"

namespace screens {

using namespace components;

QWidget* make_footer() {
  const auto version = QString::fromUtf8(product::version);
  auto* notice = new Text(texts::current().legalNotice(QDate::currentDate().year()),
                          theme::body12.in(theme::secondary_text));
  auto* divider = new Divider([](auto& colors) { return colors.border.subtle; });
  divider->setFixedSize(1, 12);
  auto* line = row({Stretch{}, new CopyableText(version), Gap{8}, divider, Gap{8},
                    notice->limit_lines(1), Stretch{}});
  for (int i = 0; i < line->count(); ++i) line->itemAt(i)->setAlignment(Qt::AlignVCenter);
  auto* footer = new QWidget;
  footer->setLayout(line);
  return footer;
}

}  // namespace screens
