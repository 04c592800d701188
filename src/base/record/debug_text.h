#pragma once

#include <string>
#include <string_view>
#include <utility>

namespace record {

// A text for logs under construction. Leaf values are added with value() and quoted(), everything
// around them with `+=`.
class DebugText {
 public:
  DebugText& operator+=(std::string_view text) {
    text_ += text;
    return *this;
  }

  void value(std::string_view text);   // as it is: numbers, addresses, names
  void quoted(std::string_view text);  // in double quotes, escaped

  // While it hides, leaf values are shown as REDACTED.
  bool hides() const { return hides_; }
  void hide(bool hides) { hides_ = hides; }

  std::string take() { return std::move(text_); }

 private:
  std::string text_;
  bool hides_ = false;
};

}  // namespace record
