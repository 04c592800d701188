// What a log line costs whoever logs it, beside the same line through spdlog's asynchronous logger.
// Both queue to a thread that writes a rolling file; the time until the queue is empty again does
// not count.

#include <benchmark/benchmark.h>
#include <fcntl.h>
#define SPDLOG_FMT_EXTERNAL
#include <spdlog/async.h>
#include <spdlog/sinks/rotating_file_sink.h>

#include <chrono>
#include <filesystem>
#include <thread>

#include "events/log.h"
#include "logger/daemon_log.h"
#include "panic_logger/crash_reporter.h"

namespace logger {
namespace {

constexpr int lines_a_round = 20'000;  // fits into either queue

std::string log_path(const char* name) {
  auto directory = std::filesystem::temp_directory_path() / "logger_bench";
  std::filesystem::create_directories(directory);
  return directory / name;
}

std::shared_ptr<BackgroundWriter> file_writer(const char* name) {
  return BackgroundWriter::start(RollingFile::open(log_path(name)).value());
}

// One file, as spdlog has it below.
struct FileLog final : events::Subscriber {
  events::Interest interest(const events::CallSite& site) override {
    // The level alone decides, so no filter adds to the cost.
    return site.level >= events::Level::debug ? events::Interest::always : events::Interest::never;
  }
  void on_event(const events::Event& event) override { writer->write(TextLine(event).text()); }
  void flush() override { writer->flush(); }
  const std::shared_ptr<BackgroundWriter> writer = file_writer("ours.txt");
};

// All that listens in the daemon, with standard output thrown away.
std::shared_ptr<events::Subscriber> daemon_log() {
  auto null = std::make_unique<StreamOutput>(open("/dev/null", O_WRONLY | O_CLOEXEC));
  // The dynamic log gets no filter, so it stays silent and its file gets no lines.
  return std::make_shared<DaemonLog>(DaemonLog::Sinks{
      .standard_output = BackgroundWriter::start(std::move(null)),
      .main = file_writer("main.txt"),
      .topics = {{{.target = "dns_log"}, file_writer("dns.txt")}},
      .dynamic = std::make_shared<DynamicLog>(file_writer("dynamic.txt")),
      .crash_reports = std::make_shared<panic_logger::CrashReportLayer>(),
  });
}

// Logs from as many threads at once as the benchmark's argument says.
template <class Log, class Drain>
void rounds(benchmark::State& state, Log log, Drain drain) {
  auto threads = static_cast<int>(state.range(0));
  auto share = [&] {
    // 20'000 lines among 4 threads are 5'000 each. A number of threads that does not divide 20'000
    // would log fewer lines than are reported below.
    for (int i = 0; i < lines_a_round / threads; ++i) log(i);
  };
  for (auto _ : state) {
    auto begin = std::chrono::steady_clock::now();
    {
      // The end of this block joins the threads, so the time runs until the slowest is done and
      // includes starting them.
      std::vector<std::jthread> others;
      // Counts from 1, as this thread takes a share too: for 4 threads, 3 are started.
      for (int i = 1; i < threads; ++i) others.emplace_back(share);
      share();
    }
    std::chrono::duration<double> took = std::chrono::steady_clock::now() - begin;
    state.SetIterationTime(took.count());
    // Comes after the time is taken. It waits for the queue to empty, so that the next round has
    // room for all its lines.
    drain();
  }
  // Lets the result be shown as lines per second.
  state.SetItemsProcessed(state.iterations() * lines_a_round);
}

const std::string host = "edge.example.com";

void ours(benchmark::State& state, const std::shared_ptr<events::Subscriber>& subscriber) {
  // Installed only while this benchmark runs, so that the lines of the others do not reach this
  // log too.
  events::install(subscriber);
  rounds(
      state, [](int i) { LOG_INFO("Connected to {}", host).with("attempt", i).with("port", 443); },
      [&] { subscriber->flush(); });
  events::install(nullptr);
}

void log_line_to_a_file(benchmark::State& state) {
  // Static, because the library can call this function several times while it looks for the number
  // of iterations; the file and its thread are then made once.
  static const auto log = std::make_shared<FileLog>();
  ours(state, log);
}

void log_line_of_the_daemon(benchmark::State& state) {
  static const auto log = daemon_log();
  ours(state, log);
}

void log_line_through_spdlog(benchmark::State& state) {
  // 128'000 slots and one writing thread. When the slots are full the oldest line is dropped
  // instead of making the caller wait, but a round of 20'000 does not get there.
  static const auto pool = std::make_shared<spdlog::details::thread_pool>(128'000, 1);
  static const auto log = [] {
    auto file = std::make_shared<spdlog::sinks::rotating_file_sink_mt>(log_path("spdlog.txt"),
                                                                       10 * 1024 * 1024, 3);
    auto made = std::make_shared<spdlog::async_logger>(
        "logger::logger_bench", file, pool, spdlog::async_overflow_policy::overrun_oldest);
    // The 'Z' is only a letter in the pattern, so UTC has to be asked for.
    made->set_pattern("%Y-%m-%dT%H:%M:%S.%eZ %5l %n: %v", spdlog::pattern_time_type::utc);
    return made;
  }();
  rounds(
      state, [](int i) { log->info("Connected to {} attempt={} port={}", host, i, 443); },
      [] {
        while (pool->queue_size() > 0) std::this_thread::yield();
      });
}

void disabled_log_line(benchmark::State& state) {
  static const auto log = daemon_log();
  events::install(log);
  int i = 0;
  for (auto _ : state) {
    LOG_TRACE("Connected to {}", host).with("attempt", ++i).with("port", 443);
    // Makes the compiler assume that memory is read and changed here, so it cannot leave out
    // writes made in the loop.
    benchmark::ClobberMemory();
  }
  events::install(nullptr);
}

BENCHMARK(disabled_log_line);
// The argument is the number of threads. Without UseManualTime() the times set in rounds() would
// not count.
BENCHMARK(log_line_through_spdlog)->UseManualTime()->Arg(1)->Arg(4);
BENCHMARK(log_line_to_a_file)->UseManualTime()->Arg(1)->Arg(4);
BENCHMARK(log_line_of_the_daemon)->UseManualTime()->Arg(1)->Arg(4);

}  // namespace
}  // namespace logger
