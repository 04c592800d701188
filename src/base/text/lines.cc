/*
 * Builds whole lines of text: one helper repairs UTF-8 and ends it with a line feed, the other
 * draws a box.
 */
#include "text/lines.h"

#include "text/utf8.h"

namespace text {

std::string with_trailing_newline(std::string_view bytes) {
  std::string text = text::lossy_utf8(bytes);
  if (!text.ends_with('\n')) text += '\n';
  return text;
}

std::string draw_rectangle_with_text(std::string_view text) {
  // Four more for the two blanks on either side.
  std::string edge = "+" + std::string(text.size() + 4, '-') + "+\n";
  return edge + "|  " + std::string(text) + "  |\n" + edge;
}

}  // namespace text
