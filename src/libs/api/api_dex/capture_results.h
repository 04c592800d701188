// What the capturing tool says of a packet capture.

#pragma once

#include <expected>
#include <string>
#include <variant>
#include <vector>

#include "json/value.h"
#include "record/record.h"

namespace api_dex {

struct CaptureOutput {
  std::string interface;
  std::string pcap;  // the path of the file
  RECORD(CaptureOutput);
};

// An error of one interface, or of the whole run.
struct CaptureError {
  // The tool may send the number in place of the name. Three of the codes only occur on another
  // system.
  enum class Code : std::uint8_t {
    OutputPathMustBeDirectory,
    FailedToFetchInterfaceInfo,
    InterfaceNotFound,
    FailedToStartCapture,
    FailedToStopCapture,
    FailedToCreateOutputFile,
    CaptureFailedUnexpectedly,
    UnsupportedInterfaceType,
    ErrorConvertingEtlToPcapng,
    FailedToRunPktMon,
    FailedToParsePktMonOutput,
    AnotherCaptureInProgress,
  };

  Code code{};
  std::string interface;  // this and the next are empty if the code has none
  std::string error;

  std::string to_text() const;
  json::Value to_form() const;
  static std::expected<CaptureError, std::string> from_form(const json::Value& form);
  bool operator==(const CaptureError&) const = default;
};

struct CaptureFailure {
  CaptureError error;
};

struct CaptureResult : std::variant<CaptureOutput, CaptureFailure> {
  using variant::variant;
  UNION(CaptureResult);
};

// The results of all interfaces, each list in their order.
struct CaptureResults {
  std::vector<CaptureOutput> outputs;
  std::vector<CaptureError> errors;

  static CaptureResults from(std::vector<CaptureResult> results);
};

}  // namespace api_dex
