/*
 * Tests the comparison of samples in three ways: with invented numbers whose results can be worked
 * out by hand, with this computer under a known load, and against what top reports for the same
 * time. The last two keep processors busy with spinning threads, which must be told to stop before
 * their destructors join them.
 */
#include "load_meter/load_meter.h"

#include <gmock/gmock.h>

#include <regex>
#include <thread>

#include "async/child.h"
#include "async/testing.h"

namespace load_meter {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::Field;

TEST(Load, IsWhatHoldsBetweenTwoSamples) {
  const Sample before{
      .time = async::Instant(10s),
      .processors = {.busy = 1000, .total = 5000, .processors = 4},
      .disk_traffic = {.in = 100, .out = 5000},
      .interfaces = {{"en0", {.in = 100, .out = 10}}, {"en1", {.in = 7, .out = 7}}},
      .processes = {{.id = 1, .started = 1, .name = "browser", .processor_time = 500},
                    {.id = 2, .started = 1, .name = "ended", .processor_time = 900},
                    {.id = 3, .started = 1, .name = "idle", .processor_time = 900}}};
  // Two seconds and 200 ticks later. Process 2 has another start time, so its id was given to a
  // new program, and "browser" has gained a second process.
  const Sample now{
      .time = async::Instant(12s),
      .processors = {.busy = 1100, .total = 5200, .processors = 4},
      .memory = {.total = 4 << 20, .available = 1 << 20},
      .disk_traffic = {.in = 300, .out = 0},  // began anew
      .interfaces = {{"en0", {.in = 300, .out = 10}}, {"utun0", {.in = 5000, .out = 5000}}},
      .processes = {{.id = 1, .started = 1, .name = "browser", .processor_time = 520},
                    {.id = 2, .started = 9, .name = "new", .processor_time = 30, .memory = 1 << 20},
                    {.id = 3, .started = 1, .name = "idle", .processor_time = 900},
                    {.id = 4, .started = 9, .name = "browser", .processor_time = 20}}};
  const Usage usage = compare(before, now);
  // 100 busy ticks of 200; below, 3 of 4 MiB are in use.
  EXPECT_EQ(usage.system.cpu_pct, 0.5f);
  EXPECT_EQ(usage.system.ram_used_pct, 0.75f);
  EXPECT_EQ(usage.system.ram_total_kb, 4096u);
  EXPECT_EQ(usage.ram_available_kb, 1024u);
  EXPECT_EQ(usage.system.disk_used_pct, 0);  // unknown
  // "browser" used 20 ticks in its old process and 20 in its new one, 40 of 200. "new" counts with
  // all its 30, and "idle" used none, so it is left out.
  EXPECT_THAT(
      record::to_json(usage.system),
      testing::HasSubstr(R"([{"name":"browser","cpu_pct":0.2},{"name":"new","cpu_pct":0.15}])"));
  EXPECT_THAT(usage.system.ram_used_pct_by_app,
              ElementsAre(Field(&machine::RamUsagePctByApp::ram_used_pct, 0.25f)));
  // 200 bytes in 2 s. The outgoing counter fell from 5000 to 0, which gives 0 rather than a huge
  // number.
  EXPECT_EQ(usage.disk_rate.in, 100u);
  EXPECT_EQ(usage.disk_rate.out, 0u);
  // en1 is gone and utun0 has no earlier reading, so neither has a rate.
  ASSERT_EQ(usage.network_rate.size(), 1u);
  EXPECT_EQ(usage.network_rate.at("en0").in, 100u);
}

ASYNC_TEST_ON_THREADS(Load, OfThisComputerIsSeen) {
  // Written to, not just reserved, so that the pages count as this process's memory below.
  std::vector<char> memory(64 << 20, 1);
  std::atomic<bool> is_over = false;
  std::jthread busy([&] {
    while (!is_over) continue;
  });
  const LoadMeter meter;
  const Usage usage = co_await meter.measure();
  // Asked again within a second, the meter returns the same measurement. With a new one the
  // numbers would hardly agree to the last digit.
  EXPECT_EQ(record::to_json((co_await meter.measure()).system), record::to_json(usage.system));
  // The thread watches only this flag, not its stop token, so it has to be set before `busy` is
  // destroyed.
  is_over = true;

  EXPECT_GT(usage.system.cpu_pct, 0);
  EXPECT_LE(usage.system.cpu_pct, 1);
  EXPECT_EQ(usage.system.num_cpus, std::thread::hardware_concurrency());
  EXPECT_GT(usage.system.ram_used_pct, 0);
  EXPECT_GT(usage.system.disk_used_pct, 0);
  EXPECT_FALSE(usage.system.cpu_pct_by_app.empty());
  EXPECT_FALSE(usage.system.ram_used_pct_by_app.empty());
  EXPECT_TRUE(usage.network_rate.contains("lo"));

  auto processes = load::processes().value();
  auto own = std::ranges::find(processes, ::getpid(), &load::Process::id);
  CO_ASSERT(own != processes.end());
  EXPECT_GE(own->memory, memory.size());
  EXPECT_GT(own->processor_time, 0u);
}

// With all processors busy, so that what runs beside this test changes nothing.
ASYNC_TEST_ON_THREADS(Load, AgreesWithTop) {
  std::vector<std::jthread> load;
  for (unsigned i = 0; i < std::thread::hardware_concurrency(); ++i) {
    load.emplace_back([](const std::stop_token& end) {
      while (!end.stop_requested()) continue;
    });
  }
  // Taken before top starts, and the second sample after it ends, so that the span covers top's
  // own.
  const Sample before = Sample::take();
  auto top = async::Child::start({.program = "/usr/bin/top",
                                  .arguments = {"-b", "-n2", "-d1", "-w512"},
                                  .environment = {"LC_ALL=C", "TERM=dumb", "HOME=/nonexistent"},
                                  .output = async::Child::Stream::pipe})
                 .value();
  // Read before waiting, since top could not end while its output fills the pipe.
  const std::string output = (co_await top.output.read_to_end(10 << 20)).value();
  std::ignore = co_await top.wait();
  const machine::SystemLoad found = compare(before, Sample::take()).system;

  // "%Cpu(s): 25.0 us,  3.1 sy,  0.0 ni, 71.9 id, ..." and "MiB Mem :  24000.0 total,  100.0 free,
  // ..."
  const std::string last = output.substr(output.rfind("%Cpu(s)"));
  std::smatch cpu, memory;
  CO_ASSERT(std::regex_search(last, cpu, std::regex(R"(([0-9.]+) id)")));
  CO_ASSERT(std::regex_search(last, memory, std::regex(R"(MiB Mem : +([0-9.]+) total)")));
  // top tells the idle part, so 71.9 id means a load of 0.281.
  EXPECT_NEAR(found.cpu_pct, 1 - std::stod(cpu[1]) / 100, 0.1);
  EXPECT_NEAR(static_cast<double>(found.ram_total_kb) / 1024, std::stod(memory[1]), 1);

  std::smatch available;
  CO_ASSERT(std::regex_search(last, available, std::regex(R"(([0-9.]+) avail Mem)")));
  EXPECT_NEAR(found.ram_used_pct, 1 - std::stod(available[1]) / std::stod(memory[1]), 0.1);
}

}  // namespace
}  // namespace load_meter
