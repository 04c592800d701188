#include "vayl_diag/processes.h"

#include <array>

#include "browser_sign_in/callback.h"
#include "diagnostic_provider/command_report.h"

namespace vayl_diag {

async::Task<std::string> processes() {
  auto report = co_await diagnostic_provider::run({"/bin/ps", {"wwaux"}});
  report.result.output = without_secrets(report.result.output);
  co_return report.to_text();
}

std::string without_secrets(std::string_view listing) {
  static const std::array<std::string, 2> before_secrets = {
      "vayl-cli ", std::string(browser_sign_in::callback_scheme) + "://"};
  std::string safe;
  while (!listing.empty()) {
    std::string_view line = listing.substr(0, listing.find('\n'));
    listing.remove_prefix(std::min(listing.size(), line.size() + 1));
    for (const std::string& words : before_secrets) {
      if (const std::size_t at = line.find(words); at != line.npos) {
        safe += line.substr(0, at + words.size());
        line = "REDACTED";
      }
    }
    safe.append(line) += '\n';
  }
  return safe;
}

}  // namespace vayl_diag
