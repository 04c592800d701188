// For tests that expect log lines.
//
//   events::Capture log("connection");
//   connect();
//   EXPECT_THAT(log.lines(), Contains("WARN connection::race: Gave up attempts=3"));

#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace events {

class Subscriber;

// Takes the place of the subscriber while it lives. Several nest.
class Capture {
 public:
  // Hears all events and spans, of all threads, whose targets begin with `target`.
  explicit Capture(std::string_view target = "");
  Capture(const Capture&) = delete;
  ~Capture();

  std::vector<std::string> lines() const;

 private:
  class Log;
  std::shared_ptr<Log> log_;
  std::shared_ptr<Subscriber> before_;
};

}  // namespace events
