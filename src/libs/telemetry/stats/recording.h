// For tests of what records statistics.
//
//   stats::Recording recording;
//   connect();
//   EXPECT_EQ(recording.text(), "pmtu:\n\tprobes_lost (count = 1)\n");

#pragma once

#include <string>

#include "stats/recorder.h"

namespace stats {

// Installs a recorder if there is none yet, and begins with an empty one. One at a time.
class Recording {
 public:
  Recording();

  StatisticsRecorder& recorder() const { return recorder_; }
  std::string text() const;  // the report of all statistics

 private:
  StatisticsRecorder& recorder_;
};

}  // namespace stats
