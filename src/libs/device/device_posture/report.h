// Rules with their last results, as the daemon tells its clients.

#pragma once

#include "device_posture/posture_result.h"

namespace device_posture {

struct ResultWrapper {
  timing::DateTime executed;
  PostureResultInner result;
  RECORD(ResultWrapper);
};

struct ReportablePostureResult {
  std::string name;
  std::string description;
  uuid::Uuid id;
  std::optional<Schedule> schedule;
  std::vector<PostureMatch> conditions;
  PostureCheckName ty = PostureCheckName::Unknown;
  std::optional<ResultWrapper> result;
  RECORD(ReportablePostureResult);

  static ReportablePostureResult from(const PostureCheck& check,
                                      const std::optional<PostureResult>& last);

  std::string to_text() const;  // whole lines, for the command line
};

DisplayRows display_ux(const PostureCheck& check, const std::optional<PostureResult>& last);

// The two forms of the reply to a client, and the reader of the first.
std::string report_to_json(const std::vector<ReportablePostureResult>& report,
                           json::Layout layout = json::Layout::compact);
std::string report_to_json(const std::vector<DisplayRows>& description);
std::expected<std::vector<ReportablePostureResult>, record::ReadError> read_report(
    std::string_view text);

}  // namespace device_posture
