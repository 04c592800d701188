#include "vayl_cli/output.h"

#include "terminal/ansi.h"

namespace vayl_cli {

CliOutput CliOutput::success() { return keyed("status", "Success"); }

CliOutput CliOutput::plain(std::string text) { return {text, text}; }

CliOutput CliOutput::as_json(json::Value value) {
  return {value.to_json(json::Layout::pretty), std::move(value)};
}

CliOutput CliOutput::keyed(std::string key, std::string text) {
  return {text, json::Object{{std::move(key), text}}};
}

std::string CliOutput::format(bool as_json, json::Layout layout) const {
  std::string rendering = as_json ? json.to_json(layout) : terminal::without_controls(text);
  rendering.erase(rendering.find_last_not_of(" \t\r\n") + 1);
  return rendering + '\n';
}

json::Value described(json::Value value, const std::optional<std::string>& description) {
  return json::Object{{"value", std::move(value)}, {"description", description.value_or("")}};
}

}  // namespace vayl_cli
