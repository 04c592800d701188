#pragma once

#include "async/time.h"
#include "backoff/backoff.h"

namespace actor_configuration {

// When to fetch the registration next. There are three reasons, each with a time of its own:
//
//   request   somebody wants it soon: ten seconds after the first who does
//   retry     the last fetch has failed: after pauses from a minute to an hour
//   check     attempts to connect keep failing, and the edge may know another key than ours: ten
//             seconds after the first attempt, then after pauses from half a minute to an hour
//
// A check waits for an attempt to connect, which may not come for long, as in a trusted network.
// While none is made, the retry counts instead, but comes no sooner than the check.
class FetchTimes {
 public:
  FetchTimes();

  async::Instant next() const;  // never if there is no reason

  // ---- Requests and retries ----

  void request();
  // Plans a retry, after a longer pause each time until end_retries().
  void retry();
  void end_retries();
  // Forgets both: a fetch begins, or there is nothing left to fetch.
  void clear();
  // Nothing may be fetched now. Forgets the request, and puts off the retry if there is one.
  void skip();

  // ---- Checks ----

  void follow_attempts(bool is_connecting);
  // The next attempts have nothing to do with those before: the device has connected, or the uplink
  // or the wish to connect has changed.
  void restart_checks();
  // Ends the long pauses. However often somebody asks for that, the next check is not put off.
  void hasten_check();
  // Plans the check after the fetch that begins now, which counts as one whatever its reason.
  void plan_next_check();

  // Whether the service is left alone until the next check, as the last fetch during these attempts
  // was of no use.
  bool is_too_soon() const;
  void set_last_was_useless(bool useless) { last_was_useless_ = useless; }

 private:
  async::Instant request_ = async::never;
  async::Instant retry_ = async::never;
  async::Instant check_ = async::never;  // until the first attempt
  backoff::Delays retry_pauses_;
  backoff::Delays check_pauses_;
  bool is_connecting_ = false;
  bool last_was_useless_ = false;
};

}  // namespace actor_configuration
