// Starts trace spans and passes finished ones to a consumer.

#pragma once

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "async/channel.h"
#include "qz_tracing/sampler.h"
#include "qz_tracing/span.h"

namespace qz_tracing {

// Copies share the sampler and the consumer.
class Tracer {
 public:
  // With a queue that grows until its receiver takes the spans, or goes.
  static std::pair<Tracer, async::Receiver<FinishedSpan>> create(std::shared_ptr<Sampler> sampler);
  static Tracer with_consumer(std::shared_ptr<Sampler> sampler,
                              std::shared_ptr<SpanConsumer> consumer) {
    return {std::move(sampler), std::move(consumer)};
  }

  // The span belongs to the trace of the first reference, else to a new one.
  Span start(std::string operation_name, std::vector<SpanReference> references = {}) const;

 private:
  Tracer(std::shared_ptr<Sampler> sampler, std::shared_ptr<SpanConsumer> consumer)
      : sampler_(std::move(sampler)), consumer_(std::move(consumer)) {}

  std::shared_ptr<Sampler> sampler_;
  std::shared_ptr<SpanConsumer> consumer_;
};

}  // namespace qz_tracing
