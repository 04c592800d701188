/*
 * Shows links in two ways: `Link` is a button that paints its own text and icon, while `Paragraph`
 * has QLabel show rich text made from plain words. `Paragraph` keeps the words and links as its
 * source and builds the markup anew when content, alignment, palette or layout direction changes.
 * In the markup a link's address is just its index in `links_`, by which activation finds the
 * function to call. Which link has the keyboard is not stored but read back from the selected
 * words.
 */
#include "components/link.h"

#include <QAccessible>
#include <QBuffer>
#include <QClipboard>
#include <QContextMenuEvent>
#include <QGuiApplication>
#include <QMenu>
#include <QPainter>
#include <algorithm>
#include <cmath>

#include "artwork/icon.h"
#include "components/behind_dialog.h"
#include "components/draw_text.h"
#include "texts/localizations.h"
#include "theme/current.h"

namespace components {
namespace {

constexpr int icon_gap = theme::spacing.space2;

// The external-link icon as a part of markup, with a pixel for each of the screen's.
QString icon_markup(int side, double ratio, const QColor& color, Qt::LayoutDirection direction) {
  // Rounded up so that the image is never smaller than its place: side 13 at ratio 1.5 gives 19.5,
  // so 20 pixels. The tag below still states 13, the size in the layout.
  const int pixels = static_cast<int>(std::ceil(side * ratio));
  QImage image(pixels, pixels, QImage::Format_ARGB32_Premultiplied);
  image.fill(Qt::transparent);
  QPainter painter(&image);
  artwork::paint(painter, artwork::Icon::ArrowExternalLink2Outline, image.rect(), color, direction);
  painter.end();
  QByteArray file;
  QBuffer buffer(&file);
  image.save(&buffer, "PNG");
  // The non-breaking space keeps the icon on the line of the word before it.
  return QStringLiteral("&nbsp;<img src=\"data:image/png;base64,%1\" width=\"%2\" height=\"%2\">")
      .arg(QString::fromLatin1(file.toBase64()))
      .arg(side);
}

}  // namespace

Link::Link(const QString& text, const theme::TextStyle& style, ExternalIcon icon, QWidget* parent)
    : QAbstractButton(parent), style_(style), icon_(icon) {
  setText(text);
  setCursor(Qt::PointingHandCursor);
  setFocusPolicy(Qt::StrongFocus);
  setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
}

QSize Link::sizeHint() const {
  // Must add up to what `paintEvent` uses, text width, gap and a square of the font size, because
  // the fixed size policy leaves no room to spare.
  const int icon = icon_ == ExternalIcon::Yes ? icon_gap + style_.size : 0;
  return {
      static_cast<int>(std::ceil(QFontMetricsF(style_.font()).horizontalAdvance(text()))) + icon,
      style_.line_height};
}

bool Link::event(QEvent* event) {
  // Return is tried first; the button sees the event only if that did not use it.
  return press_by_return(*this, event) || QAbstractButton::event(event);
}

void Link::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  const auto& colors = theme::colors();
  theme::Color color = looks_enabled(*this) ? style_.color(colors) : colors.text.disabled;
  if (isDown()) color = color.faded(0.7);
  QFont font = style_.font();
  font.setUnderline(true);
  painter.setFont(font);
  painter.setPen(QColor(color));
  const int text_width = static_cast<int>(std::ceil(QFontMetricsF(font).horizontalAdvance(text())));
  const bool left_to_right = layoutDirection() == Qt::LeftToRight;
  // From right to left the text ends at the right edge and the icon takes the left one. The
  // rectangle is a pixel wider than the measured text.
  painter.drawText(QRect(left_to_right ? 0 : width() - text_width, 0, text_width + 1, height()),
                   Qt::AlignVCenter | Qt::TextSingleLine, text());
  if (icon_ == ExternalIcon::No) return;
  const int side = style_.size;
  // Centred in the height: with a height of 20 and a side of 14 the box begins at 3. The inset of
  // 1 on each side then leaves an icon of 12, the same `style_.size - 2` as in a `Paragraph`.
  const QRectF box(left_to_right ? text_width + icon_gap : 0, (height() - side) / 2.0, side, side);
  artwork::paint(painter, artwork::Icon::ArrowExternalLink2Outline, box.adjusted(1, 1, -1, -1),
                 color, layoutDirection());
}

Paragraph::Paragraph(const QString& text, std::vector<InlineLink> links,
                     const theme::TextStyle& style, QWidget* parent)
    : QLabel(parent), style_(style) {
  setTextFormat(Qt::RichText);
  setWordWrap(true);
  setTextInteractionFlags(Qt::TextBrowserInteraction);
  connect(this, &QLabel::linkActivated, this, [this](const QString& number) {
    // Takes a copy of the function, which stays alive while it runs even if `set_content` empties
    // the list it came from.
    const auto open = links_.at(number.toUInt()).open;  // it may replace the links
    if (open) open();
  });
  // Has to follow the interaction flags, since QLabel sets a focus policy of its own with them and
  // `set_content` chooses the final one.
  set_content(text, std::move(links));
}

void Paragraph::set_content(const QString& text, std::vector<InlineLink> links) {
  content_ = text;
  links_ = std::move(links);
  setFocusPolicy(links_.empty() ? Qt::ClickFocus : Qt::StrongFocus);  // Tab goes to links only
  write();
}

Paragraph* Paragraph::center() {
  setAlignment(Qt::AlignHCenter);
  // The alignment is also written into the markup, so changing it calls for new markup.
  write();
  return this;
}

void Paragraph::align_to_end(bool at_end) {
  setAlignment(at_end ? Qt::AlignTrailing : Qt::AlignLeading);
  write();
}

void Paragraph::write() {
  const auto& colors = theme::colors();
  const QColor link = colors.text.brand;
  QString markup;
  qsizetype done = 0;
  for (std::size_t number = 0; number < links_.size(); ++number) {
    const QString& words = links_[number].text;
    // Searches only behind the previous link, so links must be listed in the order of the text. In
    // "Read A or B" with links A and B, A is found at 5 and B from 6 onwards at 10; listed as B,
    // A, the second would stay plain text. A link that isn't found is passed over and the others
    // keep their numbers.
    const qsizetype at = content_.indexOf(words, done);
    if (at < 0) continue;
    markup += content_.mid(done, at - done).toHtmlEscaped();
    // The words go in together with the other strings in one call, so a "%4" in them is not taken
    // for a place to fill.
    markup += QStringLiteral("<a href=\"%1\" style=\"color:%2\">%3</a>%4")
                  .arg(number)
                  .arg(link.name(), words.toHtmlEscaped(),
                       icon_markup(style_.size - 2, devicePixelRatioF(), link, layoutDirection()));
    done = at + words.size();
  }
  markup += content_.mid(done).toHtmlEscaped();
  // Comes after the escaping, which would turn the tag into visible text.
  markup.replace('\n', "<br>");
  setFont(style_.font());
  // The reading direction follows the words, but the side they are aligned to follows the layout
  // of the window.
  const bool rightward = direction_of(content_, layoutDirection()) == Qt::LeftToRight;
  const bool is_centred = (alignment() & Qt::AlignHCenter) != 0;
  const bool is_at_end = (alignment() & Qt::AlignTrailing) != 0;
  // At the end of a left-to-right layout both sides of the comparison are true, which gives
  // "right"; in a right-to-left one they differ, which gives "left".
  const char* usual_side = (layoutDirection() == Qt::LeftToRight) != is_at_end ? "left" : "right";
  // The markup is filled in last, so that a percent sign with a digit in the text is not replaced
  // by a later value.
  setText(QStringLiteral(
              "<p dir=\"%1\" align=\"%2\" style=\"color:%3;line-height:%4px;margin:0\">%5</p>")
              .arg(rightward ? "ltr" : "rtl", is_centred ? "center" : usual_side)
              .arg(QColor(style_.color(colors)).name())
              .arg(style_.line_height)
              .arg(keep_names_whole(markup)));
  setAccessibleName(content_);
}

void Paragraph::changeEvent(QEvent* event) {
  QLabel::changeEvent(event);
  // Colours and icons are fixed in the markup, so they must be made again. `write()` causes
  // neither of these events and so does not come back here.
  if (event->type() == QEvent::PaletteChange || event->type() == QEvent::LayoutDirectionChange)
    write();
}

QString Paragraph::selected_words() const {
  QString words = selectedText();
  words.remove(QChar::ObjectReplacementCharacter);  // the icon of a link
  // Non-breaking hyphens become plain ones, both for the clipboard and for the comparison with
  // link texts in `focused_link()`.
  words.replace(QChar(0x2011), '-');
  return words;
}

// Qt's own menu offers to copy a link's address, of which a Paragraph knows nothing.
void Paragraph::contextMenuEvent(QContextMenuEvent* event) {
  const auto& t = texts::current();
  auto* menu = new QMenu(this);
  menu->setAttribute(Qt::WA_DeleteOnClose);
  // Reads the selection when the item is chosen, not when the menu opens.
  auto* copy = menu->addAction(t.copy(), this,
                               [this] { QGuiApplication::clipboard()->setText(selected_words()); });
  copy->setEnabled(hasSelectedText());
  menu->addAction(t.selectAll(), this, [this] { setSelection(0, INT_MAX); });
  menu->popup(event->globalPos());
}

// The Tab key leads to the first link, or backwards to the last, and not to the text around them.
void Paragraph::focusInEvent(QFocusEvent* event) {
  QLabel::focusInEvent(event);
  const bool is_forward = event->reason() == Qt::TabFocusReason;
  if (is_forward || event->reason() == Qt::BacktabFocusReason) focusNextPrevChild(is_forward);
}

// Qt selects the link that has the keyboard.
int Paragraph::focused_link() const {
  // Compares words, not positions: with links "Terms" and "Privacy", a selected "Privacy" gives 1.
  // Links with the same words all give the number of the first.
  const auto link = std::ranges::find(links_, selected_words(), &InlineLink::text);
  return hasFocus() && link != links_.end() ? static_cast<int>(link - links_.begin()) : -1;
}

// Going backwards, Qt would stay at a link with which the text begins. Screen readers are told by
// Qt when the keyboard comes to the text, but not of the steps in it.
bool Paragraph::focusNextPrevChild(bool next) {
  // At the first link, going back skips QLabel's own stepping and moves on to the widget before.
  const bool leaves = !next && focused_link() == 0;
  if (!(leaves ? QFrame::focusNextPrevChild(next) : QLabel::focusNextPrevChild(next))) return false;
  const auto tell = [this] {
    if (focused_link() < 0) return;  // the keyboard has left the text
    QAccessibleEvent event(this, QAccessible::Focus);
    event.setChild(focused_link());
    QAccessible::updateAccessibility(&event);
  };
  // The link is looked up when the queued call runs, by which time the keyboard may have moved on.
  QMetaObject::invokeMethod(this, tell, Qt::QueuedConnection);  // after the text itself
  return true;
}

}  // namespace components
