/*
 * Passes each snapshot request to the bus by move and hands the outcome of try_send to one shared
 * reporter. The caller gets no result, so a loss shows up only in the log.
 */
#include "snapshots/messages.h"

#include "bus/send.h"
#include "events/log.h"

namespace snapshots {
namespace {

void report(async::TrySend outcome) {
  if (outcome == async::TrySend::sent) return;
  LOG_WARN_TO("snapshots-collection", "Failed to enqueue snapshot command")
      .with("err", outcome == async::TrySend::full ? "Full" : "Closed");
}

}  // namespace

void enqueue(PathEvidence command) { report(bus::try_send(std::move(command))); }
void enqueue(HappyEyeballs command) { report(bus::try_send(std::move(command))); }
void enqueue(FailedDnsTcp command) { report(bus::try_send(std::move(command))); }

}  // namespace snapshots
