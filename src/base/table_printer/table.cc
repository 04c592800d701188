/*
 * Draws a table in two passes. measure() first splits the cells into cleaned lines and widens the
 * columns, for the headers and then for each row. Rules and rows are drawn only after that,
 * because even the top rule needs the final widths. Widths count terminal columns, not bytes.
 */
#include "table_printer/table.h"

#include <algorithm>

#include "terminal/ansi.h"
#include "text/utf8.h"
#include "text/width.h"

namespace table_printer {
namespace {

using Lines = std::vector<std::string>;
using Widths = std::vector<std::size_t>;

// Starts with one line, so an empty cell is still one line tall, and "a\n" gives two, the second
// empty. The text is made valid UTF-8 first, since the loop walks it character by character.
Lines lines_of(std::string_view cell) {
  const std::string valid = text::lossy_utf8(cell);
  Lines lines(1);
  for (std::string_view rest = valid; !rest.empty();) {
    std::string_view character = rest.substr(0, text::character_size(rest));
    rest.remove_prefix(character.size());
    if (character == "\n") {
      lines.emplace_back();
    } else {
      lines.back() += terminal::is_control(text::code_point(character)) ? "\ufffd" : character;
    }
  }
  return lines;
}

// The lines of each cell of a row; the columns grow to hold them.
std::vector<Lines> measure(const Row& row, Widths& widths) {
  std::vector<Lines> cells;
  for (std::size_t& width : widths) {
    // cells.size() is the index of the current column, as each round adds one cell. at() throws
    // std::out_of_range when a row is shorter than the headers; cells beyond them are not looked
    // at.
    cells.push_back(lines_of(row.at(cells.size())));
    for (const auto& line : cells.back()) width = std::max(width, text::display_width(line));
  }
  return cells;
}

std::string rule(const Widths& widths, std::string_view left, std::string_view junction,
                 std::string_view right) {
  std::string line;
  for (std::size_t width : widths) {
    line += line.empty() ? left : junction;
    // The two extra are for the blanks beside the text: a column of width 4 gets six dashes.
    for (std::size_t i = 0; i < width + 2; ++i) line += "─";
  }
  return line.append(right);
}

std::string draw_row(const std::vector<Lines>& cells, const Widths& widths, bool bold) {
  std::size_t height = 0;
  for (const Lines& cell : cells) height = std::max(height, cell.size());

  std::string drawn;
  for (std::size_t y = 0; y < height; ++y) {
    for (std::size_t x = 0; x < cells.size(); ++x) {
      // A cell with fewer lines than the row is filled up with empty ones, so that its borders go
      // on.
      const std::string line = y < cells[x].size() ? cells[x][y] : "";
      drawn += "│ " + (bold ? terminal::bold(line) : line);
      // Measures the line without its style, whose codes take no columns. The width is at least
      // that of any line in the column, so the subtraction cannot wrap: "22" in a column of 4 gets
      // 3 blanks, one of them the margin.
      drawn.append(widths[x] - text::display_width(line) + 1, ' ');
    }
    drawn += "│\n";
  }
  return drawn;
}

std::string separated(const std::vector<std::string>& texts, std::string_view separator) {
  std::string joined;
  for (const auto& text : texts) {
    // Asks whether anything was written yet, not which text is the first, so leading empty texts
    // bring no separator.
    if (!joined.empty() && !text.empty()) joined += separator;
    joined += text;
  }
  return joined;
}

}  // namespace

std::string draw(const Row& headers, const std::vector<Row>& rows, bool bold_headers) {
  Widths widths(headers.size());
  const std::vector<Lines> head = measure(headers, widths);
  std::vector<std::vector<Lines>> body;
  for (const Row& row : rows) body.push_back(measure(row, widths));

  std::string table = rule(widths, "╭", "┬", "╮\n") + draw_row(head, widths, bold_headers);
  const std::string between = rule(widths, "├", "┼", "┤\n");
  for (const auto& cells : body) table += between + draw_row(cells, widths, false);
  return table + rule(widths, "╰", "┴", "╯");
}

std::string comma_separated(const std::vector<std::string>& texts) {
  return separated(texts, ", ");
}

std::string newline_separated(const std::vector<std::string>& texts) {
  return separated(texts, "\n");
}

}  // namespace table_printer
