/*
 * Keeps a doubly linked list in serving order by finding the place at insertion. The links live in
 * the stream, one set for each queue, so a stream can stand in several queues at once.
 */
#include "corvel_streams/stream.h"

namespace corvel_streams {
namespace {

bool goes_before(const Stream& added, const Stream& queued) {
  if (added.urgency != queued.urgency) return added.urgency < queued.urgency;
  return !added.incremental && (queued.incremental || added.id < queued.id);
}

}  // namespace

void StreamQueue::insert(Stream& stream) {
  if (contains(stream)) return;
  Stream* previous = last_;
  while (previous && goes_before(stream, *previous)) previous = previous->links[index_].previous;

  Stream*& forward = previous ? previous->links[index_].next : first_;
  Stream*& backward = forward ? forward->links[index_].previous : last_;
  stream.links[index_] = {previous, forward, true};
  forward = backward = &stream;
}

void StreamQueue::remove(Stream& stream) {
  if (!contains(stream)) return;
  Stream::Link& link = stream.links[index_];
  (link.previous ? link.previous->links[index_].next : first_) = link.next;
  (link.next ? link.next->links[index_].previous : last_) = link.previous;
  link = {};
}

void StreamQueue::requeue(Stream& stream) {
  // Put back, it lands behind its equals, since goes_before() is false between incremental streams
  // of one urgency. The last stream can stay where it is.
  if (stream.incremental && last_ != &stream) remove(stream);
  insert(stream);
}

}  // namespace corvel_streams
