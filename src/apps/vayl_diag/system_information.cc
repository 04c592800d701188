#include "vayl_diag/system_information.h"

#include <sys/utsname.h>

#include "async/blocking.h"
#include "async/time.h"
#include "device_info/device_info.h"
#include "error/io_error.h"
#include "json/value.h"
#include "load/hardware.h"

namespace vayl_diag {
namespace {

using json::Value;

double usage(const load::Processor& before, const load::Processor& now) {
  const auto total = static_cast<double>(now.total - before.total);
  return total > 0 ? 100 * static_cast<double>(now.busy - before.busy) / total : 0;
}

// Adds the load of the processors between two measurements, or why it is not known.
void add_processors(json::Object& to, const platform::Result<load::Processors>& before,
                    const platform::Result<load::Processors>& now) {
  if (!before || !now || before->all.size() != now->all.size()) {
    const Value failure =
        now ? "the processors have changed" : error::IoError(now.error()).to_text();
    for (const char* member : {"global_cpu_usage", "cpus", "physical_core_count"})
      to[member] = failure;
    return;
  }
  double sum = 0;
  json::Array processors;
  for (std::size_t i = 0; i < now->all.size(); ++i) {
    const load::Processor& processor = now->all[i];
    const double busy = usage(before->all[i], processor);
    sum += busy;
    processors.push_back(json::Object{{"usage", busy},
                                      {"name", processor.name},
                                      {"vendor_id", processor.vendor},
                                      {"brand", processor.model},
                                      {"frequency", processor.frequency}});
  }
  to["global_cpu_usage"] = sum / static_cast<double>(now->all.size());
  to["cpus"] = std::move(processors);
  to["physical_core_count"] = now->cores;
}

// The members in their order, or the failure in the place of each.
template <class T>
void add(json::Object& to, const platform::Result<T>& found,
         std::initializer_list<std::pair<const char*, Value (*)(const T&)>> members) {
  for (const auto& [name, value] : members)
    to[name] = found ? value(*found) : Value(error::IoError(found.error()).to_text());
}

std::string kernel_version() {
  utsname system{};
  return ::uname(&system) == 0 ? system.release : "";
}

}  // namespace

std::string system_information_since(const platform::Result<load::Processors>& before) {
  json::Object info;
  add_processors(info, before, load::processors());
  using load::MemoryUse;
  add<MemoryUse>(
      info, load::memory_use(),
      {{"total_memory", [](const MemoryUse& m) -> Value { return m.total; }},
       {"free_memory", [](const MemoryUse& m) -> Value { return m.free; }},
       {"available_memory", [](const MemoryUse& m) -> Value { return m.available; }},
       {"used_memory", [](const MemoryUse& m) -> Value { return m.total - m.available; }},
       {"total_swap", [](const MemoryUse& m) -> Value { return m.total_swap; }},
       {"free_swap", [](const MemoryUse& m) -> Value { return m.free_swap; }},
       {"used_swap", [](const MemoryUse& m) -> Value { return m.total_swap - m.free_swap; }}});
  using std::chrono::seconds;
  add<seconds>(
      info, load::uptime(),
      {{"uptime", [](const seconds& up) -> Value { return up.count(); }},
       {"boot_time", [](const seconds& up) -> Value {
          return std::chrono::floor<seconds>(async::wall_now() - up).time_since_epoch().count();
        }}});
  using Averages = std::array<double, 3>;
  add<Averages>(info, load::load_average(),
                {{"load_average", [](const Averages& load) -> Value {
                    return json::Object{{"one", load[0]}, {"five", load[1]}, {"fifteen", load[2]}};
                  }}});
  using System = load::OperatingSystem;
  const auto system = load::operating_system();
  add<System>(info, system, {{"name", [](const System& s) -> Value { return s.name; }}});
  info["kernel_version"] = kernel_version();
  add<System>(info, system,
              {{"os_version", [](const System& s) -> Value { return s.version; }},
               {"long_os_version", [](const System& s) -> Value { return s.long_version; }},
               {"distribution_id", [](const System& s) -> Value { return s.distribution; }}});
  info["host_name"] = device_info::get_device_name().value_or("");
  return Value(std::move(info)).to_json(json::Layout::pretty);
}

async::Task<std::string> system_information() {
  const auto before = co_await async::blocking(load::processors);
  co_await async::sleep(std::chrono::milliseconds(200));
  co_return co_await async::blocking([before] { return system_information_since(before); });
}

}  // namespace vayl_diag
