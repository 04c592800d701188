#include "actor_connection/attempt_log.h"

namespace actor_connection {

void AttemptLog::on_connected() {
  connected_at_ = async::now();
  if (short_lives_ < most_short_lives) attempts_.begin_anew();
}

void AttemptLog::on_broken(std::string how) {
  if (time_connected() >= least_life) return;
  ++short_lives_;
  attempts_.on_failure(std::move(how));
}

void AttemptLog::on_still_connected() {
  if (time_connected() >= least_life && std::exchange(short_lives_, 0) > 0) attempts_.begin_anew();
}

}  // namespace actor_connection
