/*
 * Decides at random which spans are recorded, at a rate that is checked once, on creation. The
 * references of a span play no part.
 */
#include "qz_tracing/sampler.h"

#include <random>

namespace qz_tracing {

std::expected<ProbabilisticSampler, Error> ProbabilisticSampler::create(double sampling_rate) {
  auto refuse = [](const char* condition) {
    return std::unexpected(
        Error{ErrorKind::InvalidInput, "assertion failed: `" + std::string(condition) + "`"});
  };
  // Both conditions are negated so that NaN, for which every such comparison is false, is refused
  // too.
  if (!(0.0 <= sampling_rate)) return refuse("0.0 <= sampling_rate");
  if (!(sampling_rate <= 1.0)) return refuse("sampling_rate <= 1.0");
  return ProbabilisticSampler(sampling_rate);
}

bool ProbabilisticSampler::is_sampled(const std::vector<SpanReference>& /*references*/) {
  // One generator for each thread, so that no lock is needed.
  static thread_local std::minstd_rand random(std::random_device{}());
  // The number is from 0 up to but not including 1, so a rate of 0 takes no span and a rate of 1
  // takes all.
  return std::uniform_real_distribution()(random) < sampling_rate_;
}

}  // namespace qz_tracing
