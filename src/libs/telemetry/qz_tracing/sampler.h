// Which trace spans are recorded.

#pragma once

#include <expected>
#include <string>
#include <vector>

#include "qz_tracing/span.h"

namespace qz_tracing {

enum class ErrorKind : std::uint8_t { InvalidInput, Other };
struct Error {
  ErrorKind kind = ErrorKind::Other;
  std::string cause;  // may be empty

  std::string to_text() const { return cause; }
};

// Asked once for each span that is about to start, by any thread.
class Sampler {
 public:
  virtual ~Sampler() = default;
  virtual bool is_sampled(const std::vector<SpanReference>& references) = 0;
};

class NullSampler final : public Sampler {
 public:
  bool is_sampled(const std::vector<SpanReference>&) override { return false; }
};

// Goes on with what others began.
class PassiveSampler final : public Sampler {
 public:
  bool is_sampled(const std::vector<SpanReference>& references) override {
    return !references.empty();
  }
};

class ProbabilisticSampler final : public Sampler {
 public:
  // The rate is from 0 to 1.
  static std::expected<ProbabilisticSampler, Error> create(double sampling_rate);

  bool is_sampled(const std::vector<SpanReference>& references) override;

 private:
  explicit ProbabilisticSampler(double sampling_rate) : sampling_rate_(sampling_rate) {}
  double sampling_rate_;
};

}  // namespace qz_tracing
