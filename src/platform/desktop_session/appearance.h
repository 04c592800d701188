#pragma once

#include <functional>
#include <memory>

namespace desktop_session {

struct Look {
  bool is_dark = false;
  bool has_high_contrast = false;
  bool operator==(const Look&) const = default;
};

// Tells how the user wants all programs to look: soon after it was made, and at each change.
// Without a desktop that has such a setting it tells nothing, and the default look holds. For the
// thread of the user interface.
class Appearance {
 public:
  explicit Appearance(std::function<void(Look)> changed);
  ~Appearance();

 private:
  class Follower;
  std::unique_ptr<Follower> follower_;
};

}  // namespace desktop_session
