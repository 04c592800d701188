#include "qlog/encoding.h"

#include <cmath>

#include "json/writer.h"
#include "text/hex.h"

namespace qlog {
namespace {

// For what is rare, or hard to get right.
void put_by_writer(TextOut& out, auto write) {
  thread_local std::string text;
  text.clear();
  json::Writer writer(text);
  write(writer);
  out.append(text);
}

bool needs_no_escape(char c) { return c >= ' ' && c <= '~' && c != '"' && c != '\\'; }

void break_line(TextOut& out, int depth) {
  out.append('\n');
  for (int level = 0; level < depth; ++level) out.append("  ");
}

// The size of the string that `json` begins with.
std::size_t string_size(Text json) {
  std::size_t at = 1;
  while (json[at] != '"') at += json[at] == '\\' ? 2 : 1;
  return at + 1;
}

}  // namespace

void TextOut::grow(std::size_t more) {
  capacity_ = std::max(2 * capacity_, size_ + more + 256);
  auto larger = std::make_unique_for_overwrite<char[]>(capacity_);
  std::ranges::copy(view(), larger.get());
  data_ = std::move(larger);
}

void put(TextOut& out, float number) {
  put_by_writer(out, [&](json::Writer& writer) { writer.real(number); });
}

void put(TextOut& out, double number) {
  // Nearly all are times of whole microseconds, whose shortest form is that of an integer.
  // NOLINTNEXTLINE(bugprone-incorrect-roundings): the next line refuses what is rounded wrongly
  u64 thousandths = number > 0 && number < 1e12 ? static_cast<u64>(number * 1e3 + 0.5) : 0;
  if (thousandths == 0 || static_cast<double>(thousandths) / 1e3 != number) {
    return put_by_writer(out, [&](json::Writer& writer) { writer.real(number); });
  }
  put(out, thousandths / 1000);
  u64 fraction = thousandths % 1000;
  char* at = out.reserve(4);
  *at++ = '.';
  do {
    *at++ = static_cast<char>('0' + fraction / 100);
    fraction = fraction % 100 * 10;
  } while (fraction != 0);
  out.keep(at);
}

void put(TextOut& out, Text text) {
  if (!std::ranges::all_of(text, needs_no_escape)) {
    return put_by_writer(out, [&](json::Writer& writer) { writer.string(text); });
  }
  out.append('"');
  out.append(text);
  out.append('"');
}

void put(TextOut& out, HexSlice hex) {
  out.append('"');
  out.append(text::to_hex(hex.bytes));
  out.append('"');
}

void put_pretty(TextOut& out, Text compact) {
  int depth = 0;
  while (!compact.empty()) {
    char c = compact.front();
    bool empty = compact.starts_with("{}") || compact.starts_with("[]");
    std::size_t size = c == '"' ? string_size(compact) : empty ? 2 : 1;
    if (c == '}' || c == ']') break_line(out, --depth);
    out.append(compact.substr(0, size));
    if ((c == '{' || c == '[') && !empty) break_line(out, ++depth);
    if (c == ',') break_line(out, depth);
    if (c == ':') out.append(' ');
    compact.remove_prefix(size);
  }
}

}  // namespace qlog
