// The metrics of the protocol stacks, which know nothing of the daemon and its statistics.
//
//   struct WriteMetrics {
//     metrics::Registry& quic = metrics::registry("quic");
//     metrics::Counter& skipped = quic.counter("skipped_flush_count", "Number of skipped flushes");
//     metrics::Family<metrics::Counter>& errors =
//         quic.counters("write_errors", "Number of failed writes", {"reason"});
//   };
//   errors.with({"partial"}).increment();
//
// Each is registered once, and lives as long as the process: references to it may be kept. What all
// of them say can be had as one text, the Prometheus text exposition format.

#pragma once

#include <initializer_list>
#include <map>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <string>
#include <string_view>
#include <vector>

#include "metrics/metric.h"

namespace metrics {

class AnyFamily {
 public:
  virtual ~AnyFamily() = default;
  virtual void write(std::string& out, std::string_view subsystem) const = 0;
};

// Metrics of one name, told apart by the values of their labels.
template <class Metric>
class Family final : public AnyFamily {
 public:
  using Values = std::vector<std::string>;

  Family(std::string_view name, std::string_view help, Values labels,
         Histogram::Bounds bounds = {});

  // The metric with these values, in the order of the labels. Made when it is first asked for.
  Metric& with(std::initializer_list<std::string_view> values);

 private:
  struct Less {
    using is_transparent = void;
    bool operator()(const auto& a, const auto& b) const {
      return std::lexicographical_compare(a.begin(), a.end(), b.begin(), b.end());
    }
  };

  void write(std::string& out, std::string_view subsystem) const override;

  const std::string name_;
  const std::string help_;
  const Values labels_;
  const Histogram::Bounds bounds_;  // of histograms

  mutable std::shared_mutex mutex_;
  std::map<Values, Metric, Less> metrics_;
};

extern template class Family<Counter>;
extern template class Family<Gauge>;
extern template class Family<Histogram>;

// The metrics of one subsystem. Its name stands before those of the metrics: quic_write_errors.
class Registry {
 public:
  explicit Registry(std::string_view subsystem) : subsystem_(subsystem) {}

  Counter& counter(std::string_view name, std::string_view help);
  Gauge& gauge(std::string_view name, std::string_view help);
  Histogram& histogram(std::string_view name, std::string_view help, Histogram::Bounds bounds);

  Family<Counter>& counters(std::string_view name, std::string_view help,
                            std::vector<std::string> labels);
  Family<Histogram>& histograms(std::string_view name, std::string_view help,
                                std::vector<std::string> labels, Histogram::Bounds bounds);

  // Appends all metrics in the order in which they were registered.
  void write(std::string& out) const;

 private:
  template <class Metric>
  Family<Metric>& add(std::string_view name, std::string_view help, std::vector<std::string> labels,
                      Histogram::Bounds bounds = {});

  const std::string subsystem_;
  mutable std::mutex mutex_;
  std::vector<std::unique_ptr<const AnyFamily>> families_;
};

// The process's registry for a subsystem.
Registry& registry(std::string_view subsystem);
// The subsystem's second registry, for large or costly metrics. exposition() leaves it out.
Registry& optional_registry(std::string_view subsystem);

// The metrics of all registries but the optional ones, as text.
std::string exposition();

}  // namespace metrics
