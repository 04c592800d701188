#pragma once

#include <string>
#include <vector>

namespace table_printer {

// The cells of one row. A cell may have several lines.
using Row = std::vector<std::string>;

// The rows in a box, with a rule between every two, and without a line feed at the end. Each has as
// many cells as there are headers. Control characters are replaced: cells hold what others wrote.
//
//   ╭──────┬──────╮
//   │ Host │ Port │
//   ├──────┼──────┤
//   │ db1  │ 22   │
//   ╰──────┴──────╯
std::string draw(const Row& headers, const std::vector<Row>& rows, bool bold_headers);

// Several texts as one cell. Empty ones are left out.
std::string comma_separated(const std::vector<std::string>& texts);
std::string newline_separated(const std::vector<std::string>& texts);

}  // namespace table_printer
