/*
 * Checks order, closing and the limit of the queue with an output that a latch holds back, so that
 * a test decides when the writer's thread may go on.
 */
#include "logger/background_writer.h"

#include <gmock/gmock.h>

#include <chrono>
#include <latch>

namespace logger {
namespace {

using namespace std::chrono_literals;

// Writes nothing before it is opened.
struct Gate final : LineOutput {
  void write(const Lines& lines) override {
    open.wait();
    text += lines.text;
    count += lines.ends.size();
  }
  std::latch open{1};
  std::string text;
  std::size_t count = 0;
};

std::pair<std::shared_ptr<BackgroundWriter>, Gate*> start() {
  auto output = std::make_unique<Gate>();
  // The writer owns the output, so this pointer is valid only as long as the writer is.
  auto* gate = output.get();
  return {BackgroundWriter::start(std::move(output)), gate};
}

TEST(BackgroundWriter, WritesInOrderUntilClosed) {
  auto [writer, gate] = start();
  gate->open.count_down();
  writer->write("one", " and a half\n");
  writer->flush();
  EXPECT_EQ(gate->text, "one and a half\n");
  writer->write("two\n");
  writer->write(std::string(100'000, '3'));
  writer->close();
  writer->write("four\n");
  writer->flush();
  EXPECT_EQ(gate->text, "one and a half\ntwo\n" + std::string(100'000, '3'));
}

TEST(BackgroundWriter, DropsLinesRatherThanWait) {
  auto [writer, gate] = start();
  // With the gate shut nothing counts as written, so exactly the last 1000 lines are dropped.
  for (std::size_t i = 0; i < BackgroundWriter::capacity + 1000; ++i) writer->write("line\n");
  auto begin = std::chrono::steady_clock::now();
  writer->flush();
  auto waited = std::chrono::steady_clock::now() - begin;
  // The flush gives up after its second, with the thread still stuck at the gate.
  EXPECT_GE(waited, 1s);
  EXPECT_LT(waited, 10s);
  gate->open.count_down();
  writer->close();
  EXPECT_EQ(gate->count, BackgroundWriter::capacity);
}

}  // namespace
}  // namespace logger
