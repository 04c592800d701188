/*
 * Keeps an error as a chain of counted links, each a message or a typed error that points to its
 * cause. context() puts a new link before a shared one, so several errors may have the same tail.
 * Showing and searching go from the outermost link inwards, and the destructor frees links until
 * it meets one still in use.
 */
#include "error/error.h"

#include <atomic>

namespace error {

struct Error::Message : Link {
  explicit Message(std::string text) : message(std::move(text)) {}
  std::string text() const override { return message; }

  std::string message;
};

Error::Link::~Link() = default;
const void* Error::Link::find(const std::type_info&) const { return nullptr; }

const Error::Link* Error::share(const Link* link) noexcept {
  // Relaxed is enough, since the caller already holds a use and the link cannot go away meanwhile.
  if (link) std::atomic_ref(link->uses).fetch_add(1, std::memory_order_relaxed);
  return link;
}

Error::Error(const char* message) : Error(std::string(message)) {}
Error::Error(std::string message) : outermost_(new Message(std::move(message))) {}

Error::~Error() {
  const Link* link = outermost_;
  // The last user deletes the link and goes on to drop the use that it had of its cause. The loop
  // spares a long chain deep recursion, and acq_rel lets the deleting thread see all that others
  // did before they let go.
  while (link && std::atomic_ref(link->uses).fetch_sub(1, std::memory_order_acq_rel) == 1) {
    delete std::exchange(link, link->cause);
  }
}

Error Error::context(std::string message) const {
  auto* outer = new Message(std::move(message));
  outer->cause = share(outermost_);
  return Error(outer);
}

std::string Error::message() const { return outermost_ ? outermost_->text() : ""; }

std::string Error::to_text() const {
  std::string text = message();
  if (!outermost_) return text;
  for (const Link* link = outermost_->cause; link; link = link->cause) text += ": " + link->text();
  return text;
}

std::string Error::to_debug() const {
  std::string text = message();
  if (!outermost_ || !outermost_->cause) return text;
  text += "\n\nCaused by:";
  bool single = !outermost_->cause->cause;
  int number = 0;
  for (const Link* link = outermost_->cause; link; link = link->cause) {
    std::string label = single ? "" : std::to_string(number++) + ": ";
    // Numbers line up on the right: "0: " has 3 characters and gets 4 spaces to make 7. min()
    // keeps the difference from wrapping for a longer label.
    std::size_t width = single ? 4 : 7;
    text += '\n' + std::string(width - std::min(width, label.size()), ' ') + label + link->text();
  }
  return text;
}

const void* Error::find(const std::type_info& type) const {
  for (const Link* link = outermost_; link; link = link->cause) {
    if (const void* found = link->find(type)) return found;
  }
  return nullptr;
}

}  // namespace error
