/*
 * Joins a rule to its last result and gives the pair in two forms. ReportablePostureResult::from
 * makes a record that can be sent as JSON, read back and printed with to_text, while display_ux
 * makes label and value rows directly from the rule. Both accept a rule that has not run yet, and
 * both take the measurements from PostureResultInner::display_ux.
 */
#include "device_posture/report.h"

#include <fmt/format.h>

#include "record/describe.h"

namespace device_posture {

namespace {

// 2024-05-01 13:45:09 UTC. The daemon writes no other offset, so none is converted.
std::string clock_text(const timing::DateTime& time) {
  // Characters 0 to 9 are the date and 11 to 18 the time; the "T" between them and whatever
  // follows the seconds are left out.
  auto text = time.to_text();
  return text.substr(0, 10) + " " + text.substr(11, 8) + " UTC";
}

// Certificate rules are labelled with all their inputs, other kinds with the name of the kind
// alone.
std::string kind_label(const PostureCheckType& kind) {
  if (auto* inputs = std::get_if<rule::ClientCertificate>(&kind)) return to_debug(*inputs);
  if (auto* inputs = std::get_if<rule::ClientCertificateV2>(&kind)) return to_debug(*inputs);
  return std::string(record::display_of(kind.name()));
}

}  // namespace

DESCRIBE_RECORD(ResultWrapper) {
  record.objects_only();
  record.field("executed", executed);
  // Flattened, the members of the result stand beside "executed" in one object, as in
  // {"executed":...,"type":"os_version","os_version":...}.
  record.field("result", result).flattened();
}

DESCRIBE_RECORD(ReportablePostureResult) {
  record.field("name", name);
  record.field("description", description);
  record.field("id", id);
  record.field("schedule", schedule).required();
  record.field("conditions", conditions).key("match");
  record.field("ty", ty).key("type");
  record.field("result", result);
}

ReportablePostureResult ReportablePostureResult::from(const PostureCheck& check,
                                                      const std::optional<PostureResult>& last) {
  // A missing name and an empty one become the same here, as do missing and empty conditions; a
  // reader of the report cannot tell them apart.
  ReportablePostureResult report{
      .name = check.name.value_or(""),
      .description = check.description.value_or(""),
      .id = check.id,
      .schedule = check.schedule,
      .conditions = check.conditions.value_or(std::vector<PostureMatch>()),
      .ty = check.ty.name()};
  if (last) report.result = ResultWrapper{last->timestamp, last->check};
  return report;
}

std::string ReportablePostureResult::to_text() const {
  auto text = fmt::format("Name: {}\nDescription: {}\nType: {}\nID: {}\n", name, description,
                          record::display_of(ty), id.to_text());
  if (schedule) text += "Schedule: " + schedule->to_text() + "\n";
  if (!conditions.empty()) text += "Conditions:\n";
  for (const auto& condition : conditions) text += "  " + condition.to_text() + "\n";
  // A rule without a result ends here, with neither a time nor a "Results" heading.
  if (!result) return text;
  text += "Last executed: " + clock_text(result->executed) + "\nResults: \n";
  for (const auto& [label, value] : result->result.display_ux()) {
    text += fmt::format("  {}: {}\n", label, value);
  }
  return text;
}

DisplayRows display_ux(const PostureCheck& check, const std::optional<PostureResult>& last) {
  // The kind is the label of the first row and its value is empty, so clients find it by position.
  DisplayRows rows = {{kind_label(check.ty), ""},
                      {"name", check.name.value_or("")},
                      {"description", check.description.value_or("")}};
  if (last) {
    rows.emplace_back("executed", clock_text(last->timestamp));
  } else {
    rows.emplace_back("pending", "");
  }
  if (check.schedule) rows.emplace_back("schedule", check.schedule->to_text());
  for (const auto& condition : check.conditions.value_or(std::vector<PostureMatch>())) {
    // Several conditions give several rows with the same label, which a map could not hold.
    rows.emplace_back("platform", condition.platform.value_or("null"));
  }
  if (last) {
    // display_ux returns its rows by value, so moving them out leaves the stored result as it was.
    for (auto& row : last->check.display_ux()) rows.push_back(std::move(row));
  }
  return rows;
}

std::string report_to_json(const std::vector<ReportablePostureResult>& report,
                           json::Layout layout) {
  return record::to_json(report, layout);
}

std::string report_to_json(const std::vector<DisplayRows>& description) {
  return record::to_json(description);
}

std::expected<std::vector<ReportablePostureResult>, record::ReadError> read_report(
    std::string_view text) {
  return record::from_json<std::vector<ReportablePostureResult>>(text);
}

}  // namespace device_posture
