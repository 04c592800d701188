#include "actor_snapshot/report.h"

#include "text/lines.h"
#include "text/trim.h"

namespace actor_snapshot {

std::string format_in_progress_text(timing::WallTime started, const std::string& id,
                                    const std::string& kind) {
  return "Snapshot currently in-progress...\n\nId: " + id +
         "\nStarted at: " + timing::DateTime(started).to_text() + "\nTask: " + kind;
}

std::string format_snapshot_reports(const std::string& kind, const Sections& sections) {
  constexpr const char* indent = "          ";
  std::string report;
  for (const auto& [name, content] : sections) {
    if (!report.empty()) report += "\n\n\n";
    report += text::draw_rectangle_with_text(indent + kind + " >  " + name + indent);
    report += text::trim(content);
  }
  return report;
}

async::Task<std::string> join_all_results(async::TaskSet<std::string> tasks) {
  std::string all;
  while (!tasks.empty()) {
    auto ended = co_await tasks.next();
    if (!all.empty()) all += "\n\n";
    all += ended.outcome ? *ended.outcome : ended.name + " failed: " + ended.outcome.error().text;
  }
  co_return all;
}

}  // namespace actor_snapshot
