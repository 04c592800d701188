/*
 * Moves qlog events from connections to one detached thread that owns the ring. Sinks and flush()
 * put messages into an Inbox; the Collector takes them in batches and handles each by its type, in
 * the order of posting. Because no other thread touches the ring, it needs no lock. The count of
 * pending events rises in add() and falls once they have been handed to the ring, which bounds the
 * memory of a flood. When the last handle and sink are gone, the inbox closes and the thread ends
 * after emptying it.
 */
#include "qlog_sink/collector.h"

#include <condition_variable>
#include <thread>
#include <variant>

#include "async/oneshot.h"
#include "error/try.h"
#include "events/log.h"
#include "paths/paths.h"
#include "qlog_sink/directory.h"
#include "qlog_sink/ring.h"

namespace qlog_sink {
namespace {

struct Start {
  std::string id;
  std::string header;
};
// Events that have followed each other, as text.
struct Events {
  qlog::RecordBuffer records;
  std::size_t count = 0;
};
struct Finish {
  std::string id;
  std::uint64_t dropped;
};
struct Flush {
  std::string id;
  std::string directory;
  std::uint64_t dropped;
  async::OneshotSender<error::IoResult<std::string>> reply;
};
using QlogMessage = std::variant<Start, Events, Finish, Flush>;

}  // namespace

// Between the connection and the thread. The mutex is never held during work on files.
class Inbox {
 public:
  void post(QlogMessage message) {
    std::lock_guard lock(mutex_);
    // The count restarts when the log is posted, not when the thread gets to it, so drops from
    // here on belong to the new log. Finish and Flush messages already queued carry their own
    // copy.
    if (std::holds_alternative<Start>(message)) dropped_ = 0;
    messages_.push_back(std::move(message));
    changed_.notify_one();
  }

  void add(const auto& event) {
    std::lock_guard lock(mutex_);
    // Pending events include those the thread has taken but not yet handled. With 8192 of them
    // outstanding, the next one only raises the count.
    if (pending_ == QlogCollectorHandle::most_pending) {
      ++dropped_;
      return;
    }
    // An event joins the batch at the back only. After a Flush or Finish a new batch begins, so
    // the event cannot slip in front of it. Only a new batch needs a notification, since an
    // existing one was announced when it was made.
    if (messages_.empty() || !std::holds_alternative<Events>(messages_.back())) {
      messages_.push_back(Events());
      changed_.notify_one();
    }
    auto& events = std::get<Events>(messages_.back());
    events.records.add(event);
    ++events.count;
    ++pending_;
  }

  void close() {
    std::lock_guard lock(mutex_);
    is_closed_ = true;
    changed_.notify_one();
  }

  std::uint64_t dropped() {
    std::lock_guard lock(mutex_);
    return dropped_;
  }

  // Waits for messages. None when it is closed.
  std::vector<QlogMessage> take() {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return is_closed_ || !messages_.empty(); });
    // Messages left at closing are still handed out; the call after that returns an empty vector,
    // which is what ends the thread's loop.
    return std::exchange(messages_, {});
  }

  void count_as_handled(std::size_t events) {
    std::lock_guard lock(mutex_);
    pending_ -= events;
  }

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  std::vector<QlogMessage> messages_;
  std::size_t pending_ = 0;
  std::uint64_t dropped_ = 0;  // of the current log
  bool is_closed_ = false;
};

namespace {

class Collector {
 public:
  Collector(std::shared_ptr<Inbox> inbox, std::size_t max_bytes)
      : inbox_(std::move(inbox)), ring_(max_bytes) {}

  void operator()() {
    for (auto messages = inbox_->take(); !messages.empty(); messages = inbox_->take()) {
      for (QlogMessage& message : messages) std::visit([this](auto& each) { on(each); }, message);
      // Events gather meanwhile, so a busy connection need not wake this thread for each.
      std::this_thread::sleep_for(std::chrono::milliseconds(2));
    }
  }

 private:
  void on(Start& start) {
    auto started =
        ring_.start(paths::always_on_qlog_buffer_path() + "/" + start.id, std::move(start.header));
    if (!started)
      LOG_ERROR("Failed to initialize file-backed qlog buffer").with("err", started.error());
  }

  void on(const Events& events) {
    // The events are counted as handled only after the push, and even if the ring could not store
    // them. Otherwise pending_ would creep up to its limit and block all later events.
    ring_.push_records(events.records.view());
    inbox_->count_as_handled(events.count);
  }

  void on(const Finish& finish) {
    if (auto finished = finalize(finish); !finished)
      LOG_ERROR("Failed to finalize always-on qlog buffer").with("err", finished.error());
  }

  void on(Flush& flush) {
    // A failure travels back in the reply, so it is not logged here.
    flush.reply.send(
        ring_.write_snapshot_to_dir(flush.id, "flush", flush.directory, flush.dropped));
  }

  error::IoResult<> finalize(const Finish& finish) {
    std::string directory = TRY(directory_with_room());
    // TRY leaves early on failure, so the ring's files are removed only once the final snapshot is
    // complete.
    TRY(ring_.write_snapshot_to_dir(finish.id, "final", directory, finish.dropped));
    ring_.remove_files();
    return {};
  }

  std::shared_ptr<Inbox> inbox_;
  FileBackedQlogRing ring_;
};

// Records are always compact.
class VaylQlogSink final : public qlog::QlogSink {
 public:
  VaylQlogSink(std::string id, std::shared_ptr<Inbox> inbox)
      : id_(std::move(id)), inbox_(std::move(inbox)) {}

  qlog::Result start_log(const qlog::QlogSeq& header) override {
    qlog::RecordBuffer record;
    record.add(header);
    // The header travels apart from the events because the ring puts it at the head of each
    // snapshot, however many old records have gone.
    inbox_->post(Start{id_, std::string(record.view())});
    return {};
  }

  qlog::Result add_event(const qlog::Event& event, json::Layout) override {
    inbox_->add(event);
    return {};
  }

  qlog::Result add_json_event(const qlog::JsonEvent& event, json::Layout) override {
    inbox_->add(event);
    return {};
  }

  qlog::Result finish_log() override {
    // The count goes along in the message, because the next log may reset it before the thread
    // reaches this one.
    const std::uint64_t dropped = inbox_->dropped();
    if (dropped > 0)
      LOG_DEBUG("always-on qlog dropped events under backpressure").with("dropped", dropped);
    inbox_->post(Finish{id_, dropped});
    return {};
  }

 private:
  std::string id_;
  std::shared_ptr<Inbox> inbox_;
};

}  // namespace

QlogCollectorHandle::QlogCollectorHandle(std::size_t max_bytes) {
  auto inbox = std::make_shared<Inbox>();
  // This second pointer has a reference count of its own, and its deleter closes the inbox instead
  // of freeing it. The thread holds the first pointer; if it held this one, the count could never
  // reach zero and the thread would never end. The captured copy keeps the inbox alive until it is
  // closed.
  inbox_ = std::shared_ptr<Inbox>(inbox.get(), [inbox](Inbox*) { inbox->close(); });
  // Nobody waits for it: the last snapshot takes longer than a tunnel's thread may be held up.
  std::thread(Collector(inbox, max_bytes)).detach();
}

std::unique_ptr<qlog::QlogSink> QlogCollectorHandle::create_sink(std::string id) const {
  return std::make_unique<VaylQlogSink>(std::move(id), inbox_);
}

async::Task<error::IoResult<std::string>> QlogCollectorHandle::flush(std::string id,
                                                                     std::string directory) const {
  auto [reply, answer] = async::oneshot<error::IoResult<std::string>>();
  // dropped() has released the mutex before post() locks it again. The count covers drops up to
  // this moment.
  inbox_->post(Flush{std::move(id), std::move(directory), inbox_->dropped(), std::move(reply)});
  co_return (co_await answer.receive())
      .value_or(std::unexpected(error::IoError(error::IoKind::other, "channel closed")));
}

}  // namespace qlog_sink
