/*
 * Starts spans that the sampler accepts, and gives each the consumer that takes it when it ends.
 * create() uses a Queue as that consumer, so finished spans come out of the receiver in the order
 * in which they were sent. A span gets its identity in start(): a new span id, and a trace id that
 * is new or comes from its first reference.
 */
#include "qz_tracing/tracer.h"

#include <array>
#include <cstring>

#include "async/time.h"
#include "platform/random.h"

namespace qz_tracing {

namespace {

class Queue final : public SpanConsumer {
 public:
  explicit Queue(async::UnboundedSender<FinishedSpan> sender) : sender_(std::move(sender)) {}
  // The result is ignored: once the receiver is gone, nobody wants the span.
  void consume_span(FinishedSpan span) override { std::ignore = sender_.send(std::move(span)); }

 private:
  const async::UnboundedSender<FinishedSpan> sender_;
};

std::uint64_t random_id() {
  std::array<std::uint8_t, 8> bytes;
  platform::fill_random(bytes);
  return std::bit_cast<std::uint64_t>(bytes);
}

}  // namespace

std::pair<Tracer, async::Receiver<FinishedSpan>> Tracer::create(std::shared_ptr<Sampler> sampler) {
  auto [sender, receiver] = async::unbounded_channel<FinishedSpan>();
  return {Tracer(std::move(sampler), std::make_shared<Queue>(std::move(sender))),
          std::move(receiver)};
}

Span Tracer::start(std::string operation_name, std::vector<SpanReference> references) const {
  // Asked before anything else, so that a refused span costs neither random numbers nor a look at
  // the clock. The empty braces make an inactive span.
  if (!sampler_->is_sampled(references)) return {};
  SpanContextState context;
  if (references.empty()) {
    context.trace_id = {random_id(), random_id()};
  } else {
    // Copies the whole context, so the debug flag and the baggage are passed on along with the
    // trace id. Only the span id and the sampled flag are replaced below.
    context = references.front().context;
  }
  context.span_id = random_id();
  context.sampled = true;
  // The finish time is left out here; the span's destructor sets it.
  FinishedSpan begun = {.operation_name = std::move(operation_name),
                        .start_time = async::wall_now(),
                        .references = std::move(references),
                        .context = std::move(context)};
  return {std::move(begun), consumer_};
}

}  // namespace qz_tracing
