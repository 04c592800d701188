#include "feedback/feedback_queue.h"

#include "async/time.h"
#include "events/log.h"
#include "record/describe.h"

namespace feedback {

using async::Task;

struct FeedbackQueue::Entry {
  Feedback feedback;
  std::uint64_t retries = 0;  // that were refused
  RECORD(Entry);
};

DESCRIBE_RECORD(FeedbackQueue::Entry) {
  record.secret();
  record.field("email", feedback.email);
  record.field("subject", feedback.subject);
  record.field("body", feedback.body);
  record.field("locale", feedback.locale);
  record.field("shareDebugInfo", feedback.share_debug_info);
  record.field("retryCount", retries).nullable();
}

namespace {

constexpr auto storage_key = "enqueued_feedback_list";
constexpr auto pause = std::chrono::seconds(120);
constexpr std::uint64_t most_retries = 5;

}  // namespace

FeedbackQueue::FeedbackQueue(host::LocalStorage& storage, Deliver deliver)
    : storage_(storage),
      deliver_(std::move(deliver)),
      flushing_(async::spawn_local("waiting feedback", keep_flushing())) {}

// What cannot be read is given up, or nothing would ever be stored again.
std::vector<FeedbackQueue::Entry> FeedbackQueue::read() const {
  const auto stored = storage_.get_string(storage_key);
  if (!stored) return {};
  auto entries = record::from_json<std::vector<Entry>>(*stored);
  if (entries) return *std::move(entries);
  LOG_ERROR("The stored feedback cannot be read");
  return {};
}

bool FeedbackQueue::write(const std::vector<Entry>& entries) {
  const bool is_stored = storage_.set_string(storage_key, record::to_json(entries));
  if (!is_stored) LOG_ERROR("Feedback could not be stored");
  return is_stored;
}

bool FeedbackQueue::add(const Feedback& feedback) {
  auto entries = read();
  entries.push_back({feedback});
  return write(entries);
}

Task<> FeedbackQueue::keep_flushing() {
  while (true) {
    co_await async::sleep(pause);
    co_await flush();
  }
}

// Only this takes entries away, and new ones come at the end: so a place in the list stays what it
// is while its entry is being sent.
Task<> FeedbackQueue::flush() {
  for (std::size_t place = 0; true;) {
    const auto waiting = read();
    if (place >= waiting.size()) co_return;
    const Delivery delivery = co_await deliver_(waiting[place].feedback);
    if (delivery == Delivery::unreachable) co_return;

    auto entries = read();
    if (place >= entries.size()) co_return;
    Entry& entry = entries[place];
    if (delivery == Delivery::refused && entry.retries < most_retries) {
      LOG_INFO("Failed to send enqueued feedback. Retry count: {}. Max retry count: {}",
               entry.retries, most_retries);
      ++entry.retries;
      ++place;
    } else {
      if (delivery == Delivery::refused)
        LOG_INFO("Failed to send enqueued feedback a max of 5 times. Dropping it...");
      entries.erase(entries.begin() + static_cast<std::ptrdiff_t>(place));
    }
    write(entries);
  }
}

}  // namespace feedback
