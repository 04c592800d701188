#pragma once

#include <string>

namespace crypto {

// Why a call of BoringSSL failed. The library notes that per thread, in a queue that nothing else
// empties: take it after each failure.
class ErrorStack {
 public:
  static ErrorStack take();

  const std::string& to_text() const { return text_; }
  bool operator==(const ErrorStack&) const = default;

 private:
  std::string text_;  // the first cause first
};

}  // namespace crypto
