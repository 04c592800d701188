/*
 * Gives tests the one recorder that a process can have: the first Recording installs it, later
 * ones find it again and empty it.
 */
#include "stats/recording.h"

#include "stats/formatter.h"

namespace stats {

namespace {

StatisticsRecorder& recorder_of_tests() {
  static auto recorder = [] {
    auto recorder = std::make_shared<StatisticsRecorder>();
    // After a throw the static stays uninitialized, and the next call tries again.
    if (!install(recorder)) throw std::logic_error("another recorder is installed");
    return recorder;
  }();
  return *recorder;
}

}  // namespace

Recording::Recording() : recorder_(recorder_of_tests()) { recorder_.reset(); }

std::string Recording::text() const {
  return format(StatisticsFormatter::Text, recorder_.export_statistics());
}

}  // namespace stats
