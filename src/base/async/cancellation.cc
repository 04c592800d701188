/*
 * Keeps tokens as a tree of shared nodes, each with a flag and a list of waiting tasks. Cancelling
 * a node sets its flag, wakes its waiters and goes on to its children. Children own their parent,
 * while the parent refers to them only weakly, so there is no cycle.
 */
#include "async/cancellation.h"

#include <vector>

namespace async {

struct CancellationToken::Node {
  std::mutex mutex;
  bool cancelled = false;
  WaitList waiting{mutex};
  std::vector<std::weak_ptr<Node>> children;
  std::shared_ptr<Node> parent;  // kept, as only it can reach this one

  static void cancel(Node& node) {
    std::vector<std::weak_ptr<Node>> children;
    {
      // The flag and the list of children change under one lock, so child() either sees the flag
      // or adds its node in time to be cancelled here. A second cancel finds no children left.
      std::lock_guard lock(node.mutex);
      node.cancelled = true;
      node.waiting.wake_all();
      children.swap(node.children);
    }
    for (const auto& child : children) {
      if (auto alive = child.lock()) cancel(*alive);
    }
  }
};

CancellationToken::CancellationToken() : node_(std::make_shared<Node>()) {}

void CancellationToken::cancel() const { Node::cancel(*node_); }

bool CancellationToken::is_cancelled() const {
  std::lock_guard lock(node_->mutex);
  return node_->cancelled;
}

CancellationToken CancellationToken::child() const {
  CancellationToken child;
  std::lock_guard lock(node_->mutex);
  if (node_->cancelled) {
    child.node_->cancelled = true;
    return child;
  }
  auto& children = node_->children;
  // A long-lived token must not gather its dead children.
  if (children.size() == children.capacity()) {
    // Runs only when push_back would have to allocate, so the cost of sweeping is spread over many
    // calls.
    std::erase_if(children, [](const auto& old) { return old.expired(); });
  }
  children.push_back(child.node_);
  child.node_->parent = node_;
  return child;
}

CancellationToken::Cancelled CancellationToken::cancelled() const { return Cancelled(node_); }

bool CancellationToken::Cancelled::poll(Context& context) noexcept {
  if (waiter_.waiting()) return false;
  std::lock_guard lock(node_->mutex);
  // cancel() sets the flag and wakes under this same lock, so no cancellation can slip in between
  // the check and the wait.
  if (!node_->cancelled) node_->waiting.add(waiter_, context);
  return node_->cancelled;
}

CancelGuard::~CancelGuard() {
  // The node is null once the token was moved out, by release() or into another guard.
  if (token_.node_) token_.cancel();
}

}  // namespace async
