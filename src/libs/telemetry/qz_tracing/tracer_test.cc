/*
 * Checks spans from their start to the receiver of finished ones: their order, times, references
 * and log records. Samplers are tried for what they accept and refuse, and the current span for
 * logging with and without one. Spans end with their scope, so the inner blocks decide when a span
 * reaches the queue.
 */
#include "qz_tracing/tracer.h"

#include <gmock/gmock.h>

#include "qz_tracing/current_span.h"

namespace qz_tracing {
namespace {

using testing::ElementsAre;
using testing::Pair;

std::shared_ptr<Sampler> sampler(double rate) {
  return std::make_shared<ProbabilisticSampler>(ProbabilisticSampler::create(rate).value());
}

TEST(Tracer, HandsOnSpansThatEnd) {
  auto [tracer, finished] = Tracer::create(sampler(1));
  timing::WallTime time(std::chrono::seconds(7));
  {
    auto outer = tracer.start("outer");
    // Refers to the outer span by a copy of its context, which is not null because a rate of 1
    // samples every span.
    auto inner = tracer.start("inner", {{.context = *outer.context()}});
    inner.log([&](auto& log) { log.field("b", "1").field("a", "2").field("b", "3").time(time); });
    // A record without fields is dropped, so only the one above is counted below.
    inner.log([](auto&) {});
    inner.set_finish_time(time);
  }
  // Locals are destroyed in reverse order, so the inner span is the first in the queue.
  auto inner = finished.try_receive().value();
  EXPECT_EQ(inner.finish_time, time);
  ASSERT_EQ(inner.logs.size(), 1);
  EXPECT_EQ(inner.logs[0].time, time);
  EXPECT_THAT(inner.logs[0].fields, ElementsAre(Pair("a", "2"), Pair("b", "3")));

  auto outer = finished.try_receive().value();
  // No finish time was set for this one, so it has the time at which it was destroyed.
  EXPECT_GE(outer.finish_time, outer.start_time);
  EXPECT_EQ(inner.context.trace_id, outer.context.trace_id);
  EXPECT_EQ(inner.references[0].context.span_id, outer.context.span_id);
  EXPECT_NE(inner.context.span_id, outer.context.span_id);
  EXPECT_FALSE(finished.try_receive());
}

TEST(Tracer, AsksItsSampler) {
  auto [tracer, finished] = Tracer::create(std::make_shared<PassiveSampler>());
  {
    // Without references PassiveSampler refuses, and nothing is queued; that is why the first span
    // received below is the child.
    auto root = tracer.start("root");
  }
  {
    // The inner braces are one default reference, and any reference is enough for PassiveSampler.
    auto child = tracer.start("child", {{}});
  }
  EXPECT_EQ(finished.try_receive().value().operation_name, "child");

  std::tie(tracer, finished) = Tracer::create(sampler(0));
  auto inactive = tracer.start("never", {{}});
  // An inactive span must not call the function, so FAIL() is not reached.
  inactive.log([](auto&) { FAIL(); });
  EXPECT_EQ(inactive.context(), nullptr);
}

TEST(CurrentSpan, IsLoggedTo) {
  auto fill = [](LogBuilder& log) { log.field("warn", "closed early"); };
  log_to_current_span(fill);  // to nothing
  auto [tracer, finished] = Tracer::create(sampler(1));
  {
    auto span = std::make_shared<SharedSpan>();
    span->span = tracer.start("request");
    // The pointer is moved in, so that no local owner is left to keep the span from ending with
    // this block.
    auto scope = current_span.set(std::move(span));
    log_to_current_span(fill);
  }
  EXPECT_EQ(finished.try_receive().value().logs.size(), 1);
}

TEST(ProbabilisticSampler, RefusesOtherRates) {
  EXPECT_EQ(ProbabilisticSampler::create(-0.1).error().cause,
            "assertion failed: `0.0 <= sampling_rate`");
  EXPECT_EQ(ProbabilisticSampler::create(1.1).error().cause,
            "assertion failed: `sampling_rate <= 1.0`");
}

}  // namespace
}  // namespace qz_tracing
