// Asks tasks to end in their own time, where aborting them would cut them off.

#pragma once

#include <memory>
#include <utility>

#include "async/future.h"

namespace async {

// Copies are the same token. Cancelling is final.
class CancellationToken {
 public:
  CancellationToken();

  void cancel() const;
  bool is_cancelled() const;
  // A token that is cancelled with this one, or alone.
  CancellationToken child() const;

  class [[nodiscard]] Cancelled;
  // Completes when the token is cancelled.
  Cancelled cancelled() const;

 private:
  friend class CancelGuard;
  struct Node;
  std::shared_ptr<Node> node_;
};

class CancellationToken::Cancelled {
 public:
  using Output = void;
  explicit Cancelled(std::shared_ptr<Node> node) : node_(std::move(node)) {}
  bool poll(Context& context) noexcept;
  void take() {}

 private:
  std::shared_ptr<Node> node_;
  Waiter waiter_;
};

// Cancels a token when it goes, however its scope is left.
class CancelGuard {
 public:
  explicit CancelGuard(CancellationToken token) : token_(std::move(token)) {}
  CancelGuard(CancelGuard&& other) noexcept = default;
  CancelGuard& operator=(CancelGuard&&) = delete;
  ~CancelGuard();

  const CancellationToken& token() const { return token_; }
  CancellationToken release() && { return std::move(token_); }

 private:
  CancellationToken token_;
};

}  // namespace async
