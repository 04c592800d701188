#include "events/subscriber.h"

#include <mutex>
#include <vector>

namespace events {

namespace {

// Call sites store their answer: the Interest in the lowest bits, above it the number of the
// refresh after which they asked.
constexpr std::uint32_t one_refresh = 4;

constinit std::atomic<Subscriber*> current = nullptr;
constinit std::mutex mutex;

std::shared_ptr<Subscriber> install_locked(std::shared_ptr<Subscriber> subscriber) {
  static auto& all = *new std::vector<std::shared_ptr<Subscriber>>(1);
  auto before = all.back();
  current.store(subscriber.get(), std::memory_order_release);
  all.push_back(std::move(subscriber));
  refresh();
  return before;
}

}  // namespace

namespace detail {
constinit std::atomic<std::uint32_t> unwanted = one_refresh;
Subscriber* subscriber() { return current.load(std::memory_order_acquire); }
}  // namespace detail

bool CallSite::ask() const {
  // Read before the subscriber is asked: an answer that a refresh overtakes is then out of date.
  auto now = detail::unwanted.load(std::memory_order_acquire);
  auto* subscriber = detail::subscriber();
  auto answer = answer_.load(std::memory_order_relaxed);
  if (answer < now || answer >= now + one_refresh) {
    auto interest = subscriber ? subscriber->interest(*this) : Interest::never;
    answer = now + static_cast<std::uint32_t>(interest);
    answer_.store(answer, std::memory_order_relaxed);
  }
  if (!subscriber || answer == now) return false;
  return answer != now + static_cast<std::uint32_t>(Interest::ask) ||
         subscriber->wants(*this, current_span());
}

std::shared_ptr<Subscriber> install(std::shared_ptr<Subscriber> subscriber) {
  std::lock_guard lock(mutex);
  return install_locked(std::move(subscriber));
}

bool install_first(std::shared_ptr<Subscriber> subscriber) {
  std::lock_guard lock(mutex);
  if (detail::subscriber()) return false;
  install_locked(std::move(subscriber));
  return true;
}

void refresh() { detail::unwanted.fetch_add(one_refresh, std::memory_order_release); }

void flush() {
  if (auto* subscriber = detail::subscriber()) subscriber->flush();
}

}  // namespace events
