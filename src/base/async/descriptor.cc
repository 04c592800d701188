#include "async/descriptor.h"

#include <fcntl.h>
#include <poll.h>

#include <boost/asio/io_context.hpp>
#include <boost/asio/posix/basic_stream_descriptor.hpp>
#include <csignal>

#include "async/reactor.h"

namespace async {

namespace asio = boost::asio;

namespace {

bool is_ready(int descriptor, Direction direction) {
  pollfd state = {.fd = descriptor, .events = POLLIN};
  if (direction == Direction::write) state.events = POLLOUT;
  return ::poll(&state, 1, 0) != 0;
}

}  // namespace

// The readiness of a descriptor, as the reactor reports it. Lives on while a report is under way.
struct Descriptor::Readiness : std::enable_shared_from_this<Readiness> {
  using Registration = asio::posix::basic_stream_descriptor<asio::io_context::executor_type>;

  struct Side {
    Side(std::mutex& mutex, Registration::wait_type ready) : event(ready), waiting(mutex) {}

    const Registration::wait_type event;
    WaitList waiting;
    // Set from a call that would block until the reactor reports the event. The watch begins with
    // the present state, so what happened after the call and before the watch is reported too.
    std::atomic<bool> watched = false;
  };

  Readiness() {
    // Writing to a peer that has gone is a failure of that write, not the end of this process.
    [[maybe_unused]] static const auto before = std::signal(SIGPIPE, SIG_IGN);
  }

  Side& side(Direction direction) { return direction == Direction::read ? reading : writing; }
  std::error_code watch(int descriptor, Side& side);
  void on_event(Side& side);

  std::mutex mutex;
  Side reading{mutex, Registration::wait_read};
  Side writing{mutex, Registration::wait_write};
  std::optional<Registration> registration;  // since the first wait; guarded by the mutex
};

std::error_code Descriptor::Readiness::watch(int descriptor, Side& side) {
  if (!registration) {
    boost::system::error_code failure;
    registration.emplace(detail::reactor());
    if (registration->assign(descriptor, failure)) {
      registration.reset();
      return failure;
    }
  }
  side.watched.store(true, std::memory_order_relaxed);
  registration->async_wait(side.event,
                           [self = shared_from_this(), &side](auto) { self->on_event(side); });
  return {};
}

void Descriptor::Readiness::on_event(Side& side) {
  std::lock_guard lock(mutex);
  side.watched.store(false, std::memory_order_relaxed);
  side.waiting.wake_all();
}

Descriptor::Descriptor(platform::Descriptor opened)
    : opened_(std::move(opened)), readiness_(std::make_shared<Readiness>()) {
  ::fcntl(get(), F_SETFL, ::fcntl(get(), F_GETFL) | O_NONBLOCK);
  ::fcntl(get(), F_SETFD, FD_CLOEXEC);
}

Descriptor Descriptor::shared(int descriptor) {
  Descriptor copy;
  copy.opened_ = platform::Descriptor(::fcntl(descriptor, F_DUPFD_CLOEXEC, 0));
  copy.shared_ = true;
  copy.readiness_ = std::make_shared<Readiness>();
  return copy;
}

Descriptor& Descriptor::operator=(Descriptor&& other) noexcept {
  Descriptor taken(std::move(other));
  std::swap(opened_, taken.opened_);
  std::swap(shared_, taken.shared_);
  std::swap(readiness_, taken.readiness_);
  return *this;
}

Descriptor::~Descriptor() {
  if (!readiness_ || !readiness_->registration) return;
  readiness_->registration->release();
  readiness_->registration.reset();
}

bool Descriptor::is_blocked(Direction direction, Waiter& waiter, Context& context) noexcept {
  if (!readiness_) return false;
  auto& side = readiness_->side(direction);
  if (!side.watched.load(std::memory_order_relaxed)) {
    return shared_ && !is_ready(get(), direction) && !wait(direction, waiter, context);
  }
  std::lock_guard lock(readiness_->mutex);
  if (!side.watched.load(std::memory_order_relaxed)) return false;
  side.waiting.add(waiter, context);
  return true;
}

std::error_code Descriptor::wait(Direction direction, Waiter& waiter, Context& context) noexcept {
  std::lock_guard lock(readiness_->mutex);
  auto& side = readiness_->side(direction);
  if (!side.watched.load(std::memory_order_relaxed)) {
    // Asio makes non-blocking whatever it watches.
    int mode = shared_ ? ::fcntl(get(), F_GETFL) : 0;
    if (auto failure = readiness_->watch(get(), side)) return failure;
    if (shared_) ::fcntl(get(), F_SETFL, mode);
  }
  side.waiting.add(waiter, context);
  return {};
}

}  // namespace async
