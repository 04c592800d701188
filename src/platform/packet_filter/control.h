// Switching the packet filter on and loading rules into it. A program keeps its rules in an anchor
// of its own, where they stay when it ends.

#pragma once

#include <expected>
#include <memory>
#include <span>
#include <string>

#include "packet_filter/rule.h"

namespace packet_filter {

struct Error {
  std::string text;
  bool of_control_call = false;  // the filter itself refused, perhaps only because it is busy

  const std::string& to_text() const { return text; }
};

template <class T = void>
using Result = std::expected<T, Error>;

// A handle on the filter; there may be several. Its calls block. For one thread at a time.
class Control {
 public:
  virtual ~Control() = default;

  // False when somebody has put the loaded rules out of force.
  virtual Result<bool> is_running() = 0;
  // Puts them in force again. A filter that runs is no failure.
  virtual Result<> start() = 0;

  virtual Result<> add_anchor(const std::string& anchor) = 0;
  // Every packet meets either all the old rules or all the new ones. A failure leaves the old.
  // Costs next to nothing when the anchor is known to hold just these rules already.
  virtual Result<> replace_rules(const std::string& anchor, std::span<const Rule> rules) = 0;
  virtual Result<> flush_rules(const std::string& anchor) = 0;
  // Forgets the connections that the anchor's rules have passed.
  virtual Result<> clear_states(const std::string& anchor) = 0;
  virtual Result<> remove_anchor(const std::string& anchor) = 0;
};

Result<std::unique_ptr<Control>> open();

// Whether anybody has switched the filter on; false when that cannot be told. Blocks.
bool is_enabled();

}  // namespace packet_filter
