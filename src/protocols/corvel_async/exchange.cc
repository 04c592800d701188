/*
 * Carries commands to the driver through a locked queue with a notification, and changes the state
 * of an exchange for callers that hold its mutex.
 */
#include "corvel_async/exchange.h"

namespace corvel_async {

bool Mailbox::post(Command command) {
  {
    std::lock_guard lock(mutex_);
    if (closed_) return false;
    commands_.push_back(std::move(command));
  }
  arrived.notify_one();
  return true;
}

void Mailbox::take(std::vector<Command>& commands) {
  std::lock_guard lock(mutex_);
  commands.swap(commands_);
}

std::vector<Mailbox::Command> Mailbox::close() {
  std::lock_guard lock(mutex_);
  // Set under the lock that also empties the queue, so a command is either in the returned list or
  // refused by post().
  closed_ = true;
  return std::exchange(commands_, {});
}

void Exchange::attend_locked() {
  // An exchange that has no stream yet is looked at when it gets one.
  if (stream_id && !ended && !std::exchange(attention_asked, true))
    mailbox->post(Mailbox::Attend{*stream_id});
}

void Exchange::end_locked(const SendRequestError& why) {
  ended = send_closed = true;
  // A response that has already ended keeps its result.
  if (!response_end) response_end = std::unexpected(why);
  for (async::WaitList* list : {&reading, &writing, &receiving_datagrams, &sending_datagrams})
    list->wake_all();
}

}  // namespace corvel_async
