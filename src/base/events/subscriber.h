// The listening side: what sinks, filters and tests build on. One subscriber hears everything that
// the process logs; several sinks stand behind one that hands on.

#pragma once

#include <memory>

#include "async/inherited.h"
#include "async/time.h"
#include "events/call_site.h"
#include "events/fields.h"

namespace events {

// A span that has not closed. It closes when its block has ended and so have the tasks that were
// started inside.
class OpenSpan final : public async::InheritedValue {
 public:
  explicit OpenSpan(const CallSite& site) : site(site) { watches = true; }
  ~OpenSpan() override;

  // The span around this one, or null.
  const OpenSpan* parent() const;

  // How long any task or thread has been running inside, and how long none was.
  struct Times {
    async::Duration busy;
    async::Duration idle;
  };
  Times times() const;

  const CallSite& site;
  Fields fields;

 private:
  void on_resume() override;
  void on_pause() override;

  async::Instant opened_at_ = {};
  std::atomic<int> running_ = 0;
  // The sum of all instants at which the last one stopped running, less those at which a first one
  // began.
  std::atomic<async::Duration::rep> busy_ = 0;
};

// The innermost span around the running code, or null.
const OpenSpan* current_span();

struct Event {
  const CallSite& site;
  std::string_view message;  // may be empty
  const Fields& fields;
  const OpenSpan* span;  // the innermost, or null
  timing::WallTime time;
};

// A subscriber's interest in a call site. If it stands for several sinks, the greatest counts.
enum class Interest : std::uint8_t { never, always, ask };

// Called on the threads that log, by several at once. It may log itself, if that comes to an end,
// but must not throw.
class Subscriber {
 public:
  virtual ~Subscriber() = default;

  // Whether it wants to hear of a call site. Asked once: the answer holds until refresh().
  virtual Interest interest(const CallSite& site) = 0;
  // Asked each time where the interest is `ask`. `span` is the innermost around, or null.
  virtual bool wants(const CallSite& /*site*/, const OpenSpan* /*span*/) { return true; }

  virtual void on_event(const Event& event) = 0;

  // A span is entered and left whenever a task inside begins and stops running.
  virtual void on_open(const OpenSpan& /*span*/) {}
  virtual void on_enter(const OpenSpan& /*span*/) {}
  virtual void on_exit(const OpenSpan& /*span*/) {}
  virtual void on_close(const OpenSpan& /*span*/) {}

  // Waits, for a second at most, until what was logged so far is written.
  virtual void flush() {}
};

// Makes `subscriber`, or none, the one of this process and returns the one before. Since another
// thread may be calling that one, none is ever destroyed.
std::shared_ptr<Subscriber> install(std::shared_ptr<Subscriber> subscriber);
// The same for a program's own log, which takes nobody's place: false if there is one.
bool install_first(std::shared_ptr<Subscriber> subscriber);

// Has every call site ask for the subscriber's interest anew. To be called after a filter changed.
void refresh();

// For a process that is about to end without returning from main().
void flush();

namespace detail {
Subscriber* subscriber();
}

}  // namespace events
