#include "vayl_db/dump.h"

#include <fmt/format.h>
#include <sqlite3.h>

#include <algorithm>
#include <filesystem>

#include "error/try.h"
#include "text/number.h"
#include "text/utf8.h"
#include "timing/date_time.h"
#include "vayl_db/connection.h"

namespace vayl_db {

namespace {

using Cells = std::vector<std::string>;

// The years 0000 to 9999, in Unix seconds.
constexpr std::int64_t first_date = -62'167'219'200;
constexpr std::int64_t last_date = 253'402'300'799;

bool is_timestamp(std::string_view column) {
  return column.ends_with("_at") || column == "timestamp";
}

std::string format_value(const Value& value, bool as_timestamp) {
  if (auto* number = std::get_if<std::int64_t>(&value)) {
    if (!as_timestamp || *number < first_date || *number > last_date)
      return std::to_string(*number);
    return timing::DateTime(std::chrono::sys_seconds(std::chrono::seconds(*number))).to_text();
  }
  if (auto* real = std::get_if<double>(&value)) return text::plain_number(*real);
  if (auto* words = std::get_if<std::string>(&value)) return text::lossy_utf8(*words);
  if (auto* blob = std::get_if<Blob>(&value)) return fmt::format("<{} bytes>", blob->size());
  return "NULL";
}

std::size_t characters_in(std::string_view utf8) {
  return std::ranges::count_if(utf8, [](char byte) { return (byte & 0xc0) != 0x80; });
}

std::string line_of(const Cells& cells, const std::vector<std::size_t>& widths, char padding,
                    std::string_view separator) {
  std::string line;
  for (std::size_t column = 0; column < cells.size(); ++column) {
    if (column > 0) line += separator;
    line += cells[column];
    line.append(widths[column] - characters_in(cells[column]), padding);
  }
  return line + "\n";
}

std::string tabulate(const Cells& header, const std::vector<Cells>& rows) {
  std::vector<std::size_t> widths;
  for (const auto& name : header) widths.push_back(characters_in(name));
  for (const auto& row : rows) {
    for (std::size_t column = 0; column < row.size(); ++column) {
      widths[column] = std::max(widths[column], characters_in(row[column]));
    }
  }
  auto table =
      line_of(header, widths, ' ', " | ") + line_of(Cells(header.size()), widths, '-', "-+-");
  for (const auto& row : rows) table += line_of(row, widths, ' ', " | ");
  return table;
}

std::string quoted_identifier(std::string_view name) {
  std::string quoted = "\"";
  for (char c : name) quoted.append(c == '"' ? 2 : 1, c);
  return quoted + '"';
}

error::Result<std::string> dump_table(Connection& database, const std::string& name) {
  Scan scan = TRY(database.scan("SELECT * FROM " + quoted_identifier(name)),
                  "failed to query table " + name);
  const Cells& header = *scan.columns;
  std::vector<Cells> rows;
  for (const Row& row : scan.rows) {
    Cells& cells = rows.emplace_back();
    for (const Value& value : row.values()) {
      cells.push_back(format_value(value, is_timestamp(header[cells.size()])));
    }
  }
  if (scan.failure) rows.push_back({fmt::format("(error reading row: {})", scan.failure->message)});
  return rows.empty() ? "(empty)\n" : tabulate(header, rows);
}

// Even a reader needs the two files of the journal, and must be allowed to make them.
error::Error explained(const error::Error& failure, const std::string& path) {
  const auto* cause = failure.as<SqliteError>();
  std::error_code unknown;
  if (!cause || (cause->code != SQLITE_READONLY && cause->code != SQLITE_CANTOPEN) ||
      (std::filesystem::exists(path + "-shm", unknown) &&
       std::filesystem::exists(path + "-wal", unknown))) {
    return failure;
  }
  std::string folder = std::filesystem::path(path).parent_path();
  return failure.context(
      "the database uses WAL mode which requires the -shm and -wal files to exist or be creatable "
      "- ensure write access to " +
      (folder.empty() ? "the database directory" : folder));
}

}  // namespace

error::Result<std::string> dump(const std::string& path) {
  auto database = TRY(open_readonly(path));
  auto tables = database.query(
      "SELECT name FROM sqlite_schema WHERE type = 'table' AND name NOT LIKE 'sqlite_%' "
      "ORDER BY name");
  auto unreadable = "failed to read database at " + path;
  if (!tables) return std::unexpected(explained(tables.error(), path).context(unreadable));
  if (tables->empty()) return "(no tables)";

  std::string output;
  for (const Row& row : *tables) {
    auto name = TRY(row.text("name"), unreadable);
    if (!output.empty()) output += '\n';
    output += fmt::format("=== {} ===\n\n", name);
    auto table = dump_table(database, name);
    output += table ? *table
                    : fmt::format("(error dumping table {}: {})\n", name, table.error().message());
  }
  return output;
}

}  // namespace vayl_db
