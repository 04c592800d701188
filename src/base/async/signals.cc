#include "async/signals.h"

#include <fcntl.h>
#include <unistd.h>

#include <array>
#include <bit>

namespace async {

namespace {

using SignalSet = std::uint64_t;  // a bit for each signal
constexpr SignalSet bit(int signal) { return SignalSet{1} << signal; }

// How many Signals want a signal, and what it did before the first of them.
struct Disposition {
  int users = 0;
  struct sigaction before = {};
};

std::mutex mutex;  // guards the dispositions, and who has which mailbox
std::array<Disposition, 64> dispositions;

}  // namespace

// Where the signal handler leaves its news. Never freed, since a handler may be looking at it on
// another thread, but used again.
struct Signals::Mailbox {
  explicit Mailbox(platform::Pipe pipe)
      : reader(std::move(pipe.reader)), writer(std::move(pipe.writer)) {}

  static Mailbox& unused();
  static void on_signal(int signal);

  static inline std::atomic<Mailbox*> first = nullptr;

  Mailbox* next = nullptr;
  std::atomic<SignalSet> wanted = 0;  // none: nobody uses the mailbox
  std::atomic<SignalSet> arrived = 0;
  const platform::Descriptor reader;
  const Descriptor writer;  // non-blocking: a pipe that is full says enough
};

Signals::Mailbox& Signals::Mailbox::unused() {
  for (Mailbox* mailbox = first; mailbox; mailbox = mailbox->next) {
    if (!mailbox->wanted) return *mailbox;
  }
  auto* added = new Mailbox(platform::open_pipe().value());
  added->next = first;
  first = added;
  return *added;
}

void Signals::Mailbox::on_signal(int signal) {
  int interrupted = errno;
  for (Mailbox* mailbox = first; mailbox; mailbox = mailbox->next) {
    if (!(mailbox->wanted & bit(signal))) continue;
    mailbox->arrived |= bit(signal);
    [[maybe_unused]] auto written = ::write(mailbox->writer.get(), "", 1);
  }
  errno = interrupted;
}

Signals::Signals(std::initializer_list<int> signals) {
  std::lock_guard lock(mutex);
  mailbox_ = &Mailbox::unused();
  alarm_ = Descriptor(platform::Descriptor(::dup(mailbox_->reader.get())));
  mailbox_->arrived = 0;
  for (int signal : signals) {
    mailbox_->wanted |= bit(signal);
    auto& disposition = dispositions.at(static_cast<std::size_t>(signal));
    if (disposition.users++ > 0) continue;
    struct sigaction action = {};
    action.sa_handler = Mailbox::on_signal;
    action.sa_flags = SA_RESTART;
    ::sigaction(signal, &action, &disposition.before);
  }
}

Signals::~Signals() {
  std::lock_guard lock(mutex);
  for (SignalSet left = mailbox_->wanted.exchange(0); left; left &= left - 1) {
    int signal = std::countr_zero(left);
    auto& disposition = dispositions[static_cast<std::size_t>(signal)];
    if (--disposition.users == 0) ::sigaction(signal, &disposition.before, nullptr);
  }
}

std::optional<int> Signals::poll(Waiter& waiter, Context& context) noexcept {
  // The pipe is emptied first: what comes after the look at the mailbox fills it again.
  auto call = [this] {
    char alarms[64];
    while (::read(alarm_.get(), alarms, sizeof(alarms)) > 0) {
    }
    SignalSet arrived = mailbox_->arrived & mailbox_->wanted;
    if (!arrived) {
      errno = EAGAIN;
      return -1;
    }
    int signal = std::countr_zero(arrived);
    mailbox_->arrived &= ~bit(signal);
    return signal;
  };
  auto signal = alarm_.poll_io(Direction::read, call, waiter, context);
  return signal ? std::optional(signal->value()) : std::nullopt;
}

}  // namespace async
