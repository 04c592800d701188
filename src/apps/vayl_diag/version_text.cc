#include "vayl_diag/version_text.h"

#include "events/span.h"
#include "fs/async.h"
#include "platform/paths.h"
#include "product/version.h"
#include "text/bytes.h"
#include "text/utf8.h"

namespace vayl_diag {
namespace {

constexpr const char* app_description = "/Applications/Quorvane Vayl.app/Contents/Info.plist";
constexpr std::size_t longest_description = 1 << 20;

std::optional<std::string_view> short_version(std::string_view description) {
  constexpr std::string_view key = "<key>CFBundleShortVersionString</key>\n\t<string>";
  for (std::size_t at = 0; (at = description.find(key, at)) != description.npos;) {
    const std::string_view value = description.substr(at += key.size());
    const std::size_t end = value.find_first_not_of("0123456789.");
    if (end > 0 && end != value.npos && value.substr(end).starts_with("</string>"))
      return value.substr(0, end);
  }
  return std::nullopt;
}

async::Task<std::string> app_version() {
  auto file =
      co_await fs::async_::read_nofollow(platform::resolve(app_description), longest_description);
  std::string text;
  if (!file) {
    text = "Failed to open file '" + std::string(app_description) + "': " + file.error().to_debug();
  } else if (text = text::characters_of(*file); !text::is_utf8(text)) {
    text = "Info file is not utf8: " + text::lossy_utf8(text);
  }
  const auto version = short_version(text);
  co_return version ? std::string(*version) : "No matches for version found in file: " + text;
}

}  // namespace

async::Task<std::string> get_version() {
  SPAN_INFO(span, "get_version");
  co_return "Version: " + std::string(product::version) + "\n\nCommit: " REVISION "\n\n" +
      co_await app_version();
}

}  // namespace vayl_diag
