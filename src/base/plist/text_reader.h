// The base of the readers of the two text forms.

#pragma once

#include <algorithm>

#include "plist/readers.h"

namespace plist {

class TextReader {
 protected:
  explicit TextReader(std::string_view text) : text_(text) {}

  // Returns `root`, or the fault if there was one.
  std::expected<Value, Error> outcome(Value root) const {
    if (fault_) return error_at(text_, fault_place_, fault_);
    return root;
  }

  // Nothing is read after the first fault.
  void fail(const char* fault) {
    if (!fault_) {
      fault_ = fault;
      fault_place_ = std::min(at_, text_.size());
    }
    at_ = text_.size();
  }
  bool has_failed() const { return fault_ != nullptr; }

  const std::string_view text_;
  std::size_t at_ = 0;

 private:
  const char* fault_ = nullptr;
  std::size_t fault_place_ = 0;
};

}  // namespace plist
