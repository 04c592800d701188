#include "json/writer.h"

#include <cmath>
#include <utility>

#include "json/text.h"

namespace json {

void Writer::integer(std::int64_t value) { word(std::to_string(value)); }
void Writer::natural(std::uint64_t value) { word(std::to_string(value)); }

void Writer::real(double value) {
  if (!std::isfinite(value)) return null();
  separate();
  append_real(out_, value);
}

void Writer::real(float value) {
  if (!std::isfinite(value)) return null();
  separate();
  append_real(out_, value);
}

void Writer::string(std::string_view text) {
  bool is_key = key_due_;
  separate();
  append_quoted(out_, text);
  if (!is_key) return;
  out_ += layout_ == Layout::pretty ? ": " : ":";
  key_due_ = false;
  value_due_ = true;
}

void Writer::begin(char bracket) {
  separate();
  out_ += bracket;
  ++depth_;
  first_ = true;
}

void Writer::end(char bracket) {
  --depth_;
  if (!first_) break_line();
  out_ += bracket;
  first_ = false;
}

void Writer::word(std::string_view text) {
  if (key_due_) return string(text);
  separate();
  out_ += text;
}

// Writes what stands between the value before and the next one.
void Writer::separate() {
  if (std::exchange(value_due_, false) || depth_ == 0) return;
  if (!first_) out_ += ',';
  first_ = false;
  break_line();
}

void Writer::break_line() {
  if (layout_ == Layout::compact) return;
  out_ += '\n';
  out_.append(static_cast<std::size_t>(depth_) * 2, ' ');
}

}  // namespace json
