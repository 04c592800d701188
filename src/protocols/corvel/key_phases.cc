/*
 * Picks the key generation for each arriving 1-RTT packet and moves both directions on together. A
 * caller asks for the generation, opens the packet with that key, and reports back only once it
 * has proved authentic, since that report may switch the phase.
 */
#include "corvel/key_phases.h"

#include "error/try.h"

namespace corvel {

KeyPhases::Generation KeyPhases::generation_of(bool key_phase, std::uint64_t number) const {
  if (key_phase == phase_) return Generation::current;
  // If packet 100 was the first received in this phase, number 90 with the other phase bit is a
  // late one under the old key, while 105 announces the next update.
  const bool is_old = previous_open_ && (!first_received_ || number < *first_received_);
  return is_old ? Generation::previous : Generation::next;
}

Result<const PacketKey*> KeyPhases::open_key(Generation generation) {
  if (generation == Generation::current) return &*space_.open;
  if (generation == Generation::previous) return &*previous_open_;
  if (!next_open_) next_open_ = TRY(space_.open->derive_next());
  return &*next_open_;
}

Result<> KeyPhases::on_packet_opened(Generation generation, std::uint64_t number,
                                     Instant discard_at) {
  if (generation == Generation::previous) return {};
  if (generation == Generation::next) {
    // The peer cannot have seen its last update answered.
    if (previous_open_ && packets_sealed_ == 0) return fail(Error::KeyUpdate);
    TRY(advance());
  }
  if (!first_received_) {
    first_received_ = number;
    if (previous_open_) discard_at_ = discard_at;
  }
  return {};
}

Result<> KeyPhases::initiate() {
  if (!acked_ || previous_open_) return fail(Error::Done);
  return advance();
}

Result<> KeyPhases::advance() {
  // Both derivations come before the switch, so a failure leaves the phase and the opening keys in
  // use as they were.
  TRY(open_key(Generation::next));
  space_.seal = TRY(space_.seal->derive_next());
  previous_open_ = std::exchange(space_.open, std::exchange(next_open_, std::nullopt));
  phase_ = !phase_;
  discard_at_ = corvel_recovery::never;
  first_received_.reset();
  packets_sealed_ = 0;
  acked_ = false;
  return {};
}

void KeyPhases::on_timeout(Instant now) {
  if (now < discard_at_) return;
  previous_open_.reset();
  discard_at_ = corvel_recovery::never;
}

}  // namespace corvel
