#include "theme/text_style.h"

#include "theme/current.h"

namespace theme {

QFont TextStyle::font() const {
  QFont font;
  // For characters that the first family lacks, such as other scripts, the system's fonts are used.
  font.setFamilies(monospace ? QStringList{"Monaco", "Noto Sans Mono", "monospace"}
                             : QStringList{"Inter"});
  font.setPixelSize(size);
  const int bold_weight = current().theme == Theme::Vayl ? 600 : 500;
  font.setWeight(static_cast<QFont::Weight>(weight == bold ? bold_weight : weight));
  font.setHintingPreference(QFont::PreferNoHinting);  // the same widths at every scale
  if (monospace) font.setStyleHint(QFont::Monospace);
  return font;
}

}  // namespace theme
