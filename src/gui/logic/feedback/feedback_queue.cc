/*
 * Keeps messages in local storage until they are delivered or given up. submit stores first, then
 * sends at once; a loop that runs as long as the queue goes through the stored list between
 * pauses. Both hand their results to settle, which alone removes entries or counts retries.
 * submitted_ marks the message that submit is sending, so that the loop does not send it too.
 */
#include "feedback/feedback_queue.h"

#include "async/time.h"
#include "backoff/backoff.h"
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
  // Nullable, so that entries stored without a count can still be read.
  record.field("retryCount", retries).nullable();
}

namespace {

constexpr auto storage_key = "enqueued_feedback_list";
const backoff::Exponential unreachable_pauses = {.min_delay = std::chrono::minutes(2),
                                                 .max_delay = std::chrono::minutes(30)};
constexpr std::uint64_t most_retries = 5;

}  // namespace

FeedbackQueue::FeedbackQueue(host::LocalStorage& storage, Deliver deliver)
    : storage_(storage),
      deliver_(std::move(deliver)),
      flushing_(async::spawn_local("waiting feedback", keep_flushing())) {}

// Tickets that cannot be read are given up, or nothing would ever be stored again.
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

Task<Submission> FeedbackQueue::submit(Feedback feedback) {
  const bool is_stored = add(feedback);
  submitted_ = feedback;
  const Delivery delivery = co_await deliver_(feedback);
  submitted_.reset();
  // The entry stays in the list for the loop. This first refusal is not counted, since settle is
  // passed over.
  if (delivery == Delivery::unreachable || delivery == Delivery::refused)
    co_return is_stored ? Submission::queued : Submission::failed;
  settle(feedback, delivery);
  if (delivery == Delivery::forbidden) co_return Submission::forbidden;
  co_return delivery == Delivery::sent ? Submission::sent : Submission::sent_without_logs;
}

Task<> FeedbackQueue::keep_flushing() {
  auto pauses = backoff::Delays(unreachable_pauses);
  async::Duration pause = unreachable_pauses.min_delay;
  while (true) {
    co_await async::sleep(pause);
    const bool is_reached = co_await flush();
    // One round that reaches the help desk, or finds nothing waiting, brings the pause back to two
    // minutes.
    if (is_reached) pauses = backoff::Delays(unreachable_pauses);
    pause = is_reached ? unreachable_pauses.min_delay : pauses.next().value();
  }
}

// Tries all that wait now. False when the help desk cannot be reached.
Task<bool> FeedbackQueue::flush() {
  auto waiting = read();
  std::erase_if(waiting, [&](const Entry& entry) { return entry.feedback == submitted_; });
  for (const Entry& entry : waiting) {
    const Delivery delivery = co_await deliver_(entry.feedback);
    // Ends the round, since the rest would fare no better. No retry is counted, so a long time
    // offline costs no message.
    if (delivery == Delivery::unreachable) co_return false;
    settle(entry.feedback, delivery);
  }
  co_return true;
}

void FeedbackQueue::settle(const Feedback& feedback, Delivery delivery) {
  // Reads the list anew, because add may have stored more during the delivery and writing back an
  // older copy would lose it.
  auto entries = read();
  const auto entry = std::ranges::find(entries, feedback, &Entry::feedback);
  if (entry == entries.end()) return;
  // Retries 0 to 4 are raised by one and the entry stays. With 5 on record the next refusal drops
  // it, so the loop tries a refused message six times.
  if (delivery == Delivery::refused && entry->retries < most_retries) {
    LOG_INFO("Failed to send enqueued feedback. Retry count: {}. Max retry count: {}",
             entry->retries, most_retries);
    ++entry->retries;
  } else {
    if (delivery == Delivery::refused)
      LOG_INFO("Failed to send enqueued feedback a max of 5 times. Dropping it...");
    entries.erase(entry);
  }
  write(entries);
}

}  // namespace feedback
