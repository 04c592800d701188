/*
 * Converts the results of packet captures to and from JSON, and errors to readable text. The
 * `wordings` table drives the errors: a placeholder in a code's text also decides that the code
 * has that field, so `to_text`, `to_form` and `from_form` cannot disagree about it. Changing a
 * placeholder therefore changes the JSON form as well.
 */
#include "api_dex/capture_results.h"

#include <fmt/format.h>

#include <array>
#include <utility>

#include "record/describe.h"
#include "text/enum_table.h"

namespace api_dex {
namespace {

// A code has the fields that its text names.
struct Wording {
  std::string_view name;
  std::string_view text;

  // The doubled braces stand for literal ones, so "error" is searched for as "{error}".
  bool has(std::string_view field) const { return text.contains(fmt::format("{{{}}}", field)); }
};

// The entries must stand in the order of the enumerators, as they are looked up by the value of
// the code.
constexpr text::EnumTable<CaptureError::Code, Wording> wordings{{
    {"OutputPathMustBeDirectory",
     "The output path must point to an existing directory for captures on multiple interfaces"},
    {"FailedToFetchInterfaceInfo", "Failed to fetch information for '{interface}': {error}"},
    {"InterfaceNotFound", "Interface '{interface}' not found"},
    {"FailedToStartCapture", "Failed to start capture on '{interface}': {error}"},
    {"FailedToStopCapture", "Failed to stop capture on '{interface}': {error}"},
    {"FailedToCreateOutputFile", "Failed to create the output file for '{interface}': {error}"},
    {"CaptureFailedUnexpectedly", "Capture failed unexpectedly on '{interface}': {error}"},
    {"UnsupportedInterfaceType", "Unsupported interface type for '{interface}'"},
    {"ErrorConvertingEtlToPcapng",
     "Failed to convert output file for '{interface}' from etl to pcapng: {error}"},
    {"FailedToRunPktMon", "Failed to run PktMon.exe: {error}"},
    {"FailedToParsePktMonOutput", "Failed to parse PktMon output: {error}"},
    {"AnotherCaptureInProgress", "Failed to start a new capture as another is already in progress"},
}};

// This order is also that of the elements in the array form: interface before error.
constexpr std::array fields = {std::pair{"interface", &CaptureError::interface},
                               std::pair{"error", &CaptureError::error}};

// Accepts the number or the name: 2 and "InterfaceNotFound" give the same code. Anything else,
// such as a number past the table, gives nothing.
std::optional<CaptureError::Code> code_of(const json::Value& form) {
  for (std::size_t number = 0; number < text::value_count<CaptureError::Code>; ++number) {
    const auto code = static_cast<CaptureError::Code>(number);
    if (form == json::Value(number) || form == json::Value(wordings[code].name)) return code;
  }
  return std::nullopt;
}

}  // namespace

DESCRIBE_RECORD(CaptureOutput) {
  record.field("interface", interface);
  record.field("pcap", pcap);
}

std::string CaptureError::to_text() const {
  // Both arguments are passed for every code; the format library ignores those that the text does
  // not name.
  return fmt::format(fmt::runtime(wordings[code].text), fmt::arg("interface", interface),
                     fmt::arg("error", error));
}

json::Value CaptureError::to_form() const {
  const Wording& wording = wordings[code];
  // Written by name, although reading takes numbers too.
  json::Object form{{"code", wording.name}};
  for (auto [key, member] : fields) {
    if (wording.has(key)) form[key] = this->*member;
  }
  return form;
}

// An object, or an array of the code and its fields.
std::expected<CaptureError, std::string> CaptureError::from_form(const json::Value& form) {
  const json::Array* array = form.as_array();
  std::size_t taken = 0;
  // Objects are searched by key, while arrays are consumed from the front, so the calls below must
  // come in the order of the elements.
  auto take = [&](std::string_view key) {
    if (!array) return form.find(key);
    return taken < array->size() ? &(*array)[taken++] : nullptr;
  };

  const json::Value* given = take("code");
  const auto code = given ? code_of(*given) : std::nullopt;
  if (!code) return std::unexpected("missing or unknown `code`");
  CaptureError read{.code = *code};
  for (auto [key, member] : fields) {
    // Skipped without taking an element. For ["FailedToRunPktMon", "denied"] the interface is
    // passed over and "denied" becomes the error.
    if (!wordings[*code].has(key)) continue;
    const json::Value* value = take(key);
    if (!value || !value->as_string())
      return std::unexpected(fmt::format("missing field `{}`", key));
    read.*member = *value->as_string();
  }
  // Only arrays are checked for leftovers; unknown keys in an object are ignored.
  if (array && taken < array->size()) return std::unexpected("expected fewer elements in array");
  return read;
}

DESCRIBE_UNION(CaptureResult) {
  choice.untagged<CaptureOutput>();
  choice.untagged<CaptureFailure>(&CaptureFailure::error);
}

// Splits the results into two lists, each in the order in which its entries came.
CaptureResults CaptureResults::from(std::vector<CaptureResult> results) {
  CaptureResults sorted;
  for (auto& result : results) {
    if (auto* output = std::get_if<CaptureOutput>(&result)) {
      sorted.outputs.push_back(std::move(*output));
    } else {
      sorted.errors.push_back(std::move(std::get<CaptureFailure>(result).error));
    }
  }
  return sorted;
}

}  // namespace api_dex
