/*
 * Keeps metrics by subsystem, name and label values, and writes them as text. A Registry owns
 * families, and a Family owns its metrics and makes them on demand; Lines formats one metric.
 * exposition() locks from the outside in: the set of registries, then a registry, then a family.
 * Code that adds locks must keep this order. Changing a metric through a kept reference takes none
 * of these locks.
 */
#include "metrics/registry.h"

#include <cmath>
#include <utility>

#include "text/number.h"

namespace metrics {

namespace {

// Label values stand in quotes and need theirs escaped, while help text keeps them as they are. A
// real line break would end the line early in both.
void append_escaped(std::string& out, std::string_view text, bool quoted) {
  for (char c : text) {
    if (c == '\n') {
      out += "\\n";
      continue;
    }
    if (c == '\\' || (quoted && c == '"')) out += '\\';
    out += c;
  }
}

std::string number(std::uint64_t value) { return std::to_string(value); }
std::string number(double value) {
  if (std::isinf(value)) return value > 0 ? "+Inf" : "-Inf";
  return text::plain_number(value);
}

// The lines of one metric.
class Lines {
 public:
  // Keeps a reference and a view, so it must not outlive the string or the name; write() uses it
  // as a temporary.
  Lines(std::string& out, std::string_view name, const std::vector<std::string>& labels,
        const std::vector<std::string>& values)
      : out_(out), name_(name) {
    // Relies on as many values as labels, which with() has checked.
    for (std::size_t i = 0; i < labels.size(); ++i) add_label(labels_, labels[i], values[i]);
  }

  void add(const Counter& counter) { line("", labels_, number(counter.value())); }
  void add(const Gauge& gauge) { line("", labels_, number(gauge.value())); }
  void add(const Histogram& histogram) {
    // The histogram counts each range by itself, but a bucket line tells how many values are at
    // most its bound. Counts of 1, 1 and 1 become 1, 2 and 3.
    std::uint64_t count = 0;
    for (std::size_t range = 0; range <= histogram.bounds().size(); ++range) {
      count += histogram.count(range);
      // A copy for each line, as only the le label changes.
      auto labels = labels_;
      bool last = range == histogram.bounds().size();
      add_label(labels, "le", last ? "+Inf" : number(histogram.bounds()[range]));
      line("_bucket", labels, number(count));
    }
    line("_sum", labels_, number(histogram.sum()));
    // Uses the total from the loop, so it equals the +Inf bucket even when other threads observe
    // values meanwhile. The sum is read separately and may be slightly ahead or behind.
    line("_count", labels_, number(count));
  }

 private:
  static void add_label(std::string& labels, std::string_view label, std::string_view value) {
    if (!labels.empty()) labels += ',';
    labels.append(label).append("=\"");
    append_escaped(labels, value, true);
    labels += '"';
  }
  void line(std::string_view suffix, std::string_view labels, std::string_view value) {
    out_.append(name_).append(suffix);
    if (!labels.empty()) out_.append("{").append(labels).append("}");
    out_.append(" ").append(value).append("\n");
  }

  std::string& out_;
  std::string_view name_;
  std::string labels_;
};

template <class Metric>
constexpr std::string_view kind;
template <>
constexpr std::string_view kind<Counter> = "counter";
template <>
constexpr std::string_view kind<Gauge> = "gauge";
template <>
constexpr std::string_view kind<Histogram> = "histogram";

}  // namespace

template <class Metric>
Family<Metric>::Family(std::string_view name, std::string_view help, Values labels,
                       Histogram::Bounds bounds)
    : name_(name), help_(help), labels_(std::move(labels)), bounds_(std::move(bounds)) {}

template <class Metric>
Metric& Family<Metric>::with(std::initializer_list<std::string_view> values) {
  // Comes before the lookup, because a key of another length would make Lines read past the end of
  // the values.
  if (values.size() != labels_.size())
    throw std::logic_error("metric " + name_ + " has another number of labels");
  {
    // The usual case: many threads may look up at once, and the views are compared with the stored
    // strings without copying them.
    std::shared_lock lock(mutex_);
    if (auto metric = metrics_.find(values); metric != metrics_.end()) return metric->second;
  }
  // The shared lock is gone by now, since it cannot be turned into an exclusive one. Another
  // thread may have added the same metric in between; try_emplace() then returns that one.
  std::lock_guard lock(mutex_);
  Values key(values.begin(), values.end());
  // Metrics hold atomics and cannot be moved, so they are built inside the map. Its nodes stay in
  // place, which keeps references valid as it grows.
  if constexpr (std::is_same_v<Metric, Histogram>) {
    return metrics_.try_emplace(std::move(key), bounds_).first->second;
  } else {
    return metrics_.try_emplace(std::move(key)).first->second;
  }
}

template <class Metric>
void Family<Metric>::write(std::string& out, std::string_view subsystem) const {
  std::string name = std::string(subsystem) + "_" + name_;
  out.append("# HELP ").append(name).append(" ");
  append_escaped(out, help_, false);
  // Both comment lines appear even when the family has no metric yet.
  out.append("\n# TYPE ").append(name).append(" ").append(kind<Metric>).append("\n");
  std::shared_lock lock(mutex_);
  for (const auto& [values, metric] : metrics_) Lines(out, name, labels_, values).add(metric);
}

// The template bodies are in this source file, so a further kind of metric needs its line here and
// in the header.
template class Family<Counter>;
template class Family<Gauge>;
template class Family<Histogram>;

template <class Metric>
Family<Metric>& Registry::add(std::string_view name, std::string_view help,
                              std::vector<std::string> labels, Histogram::Bounds bounds) {
  auto family = std::make_unique<Family<Metric>>(name, help, std::move(labels), std::move(bounds));
  // Taken before the pointer is moved away. The family itself stays where it is when the vector
  // grows.
  auto& added = *family;
  std::lock_guard lock(mutex_);
  families_.push_back(std::move(family));
  return added;
}

Counter& Registry::counter(std::string_view name, std::string_view help) {
  // Without labels there is one metric, with an empty key. Asking for it here makes it appear in
  // the text as 0 before its first use.
  return add<Counter>(name, help, {}).with({});
}

Gauge& Registry::gauge(std::string_view name, std::string_view help) {
  return add<Gauge>(name, help, {}).with({});
}

Histogram& Registry::histogram(std::string_view name, std::string_view help,
                               Histogram::Bounds bounds) {
  return add<Histogram>(name, help, {}, std::move(bounds)).with({});
}

Family<Counter>& Registry::counters(std::string_view name, std::string_view help,
                                    std::vector<std::string> labels) {
  return add<Counter>(name, help, std::move(labels));
}

Family<Histogram>& Registry::histograms(std::string_view name, std::string_view help,
                                        std::vector<std::string> labels, Histogram::Bounds bounds) {
  return add<Histogram>(name, help, std::move(labels), std::move(bounds));
}

void Registry::write(std::string& out) const {
  // Held for the whole text, so registering in this subsystem waits until it is done.
  std::lock_guard lock(mutex_);
  for (const auto& family : families_) family->write(out, subsystem_);
}

namespace {

struct Registries {
  Registry& get(std::string_view subsystem) {
    std::lock_guard lock(mutex);
    auto found = all.find(subsystem);
    // Built in place, as a registry holds a mutex and cannot be moved. The reference stays valid
    // after the lock is released, since map nodes do not move.
    if (found == all.end()) found = all.try_emplace(std::string(subsystem), subsystem).first;
    return found->second;
  }

  std::mutex mutex;
  std::map<std::string, Registry, std::less<>> all;
};

// Never destroyed: metrics are used until the process is gone.
Registries& main_registries() {
  // Made on the first call, which is thread-safe, so static objects elsewhere may register metrics
  // before main() starts.
  static auto& registries = *new Registries;
  return registries;
}
Registries& optional_registries() {
  static auto& registries = *new Registries;
  return registries;
}

}  // namespace

Registry& registry(std::string_view subsystem) { return main_registries().get(subsystem); }
Registry& optional_registry(std::string_view subsystem) {
  return optional_registries().get(subsystem);
}

std::string exposition() {
  std::string out;
  auto& registries = main_registries();
  // Keeps get() from adding a subsystem during the loop. Subsystems come out sorted by name, and
  // the metrics in each as they were registered.
  std::lock_guard lock(registries.mutex);
  for (const auto& [subsystem, registry] : registries.all) registry.write(out);
  return out;
}

}  // namespace metrics
