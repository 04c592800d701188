/*
 * Reports the running processes as "ps" lists them, with sensitive parts of the command lines cut
 * off. The listing passes through without_secrets before the report is turned into text. A line is
 * cut where the client's arguments begin or behind the sign-in scheme, whichever comes first.
 */
#include "vayl_diag/processes.h"

#include <algorithm>

#include "browser_sign_in/callback.h"
#include "diagnostic_provider/command_report.h"

namespace vayl_diag {

namespace {

// The place behind the words in the line, or npos.
std::size_t end_of(std::string_view words, std::string_view line) {
  const std::size_t at = line.find(words);
  return at == line.npos ? at : at + words.size();
}

// Where those of the command line client begin, or npos. Its path may stand in quotes.
std::size_t arguments_of_client(std::string_view line) {
  constexpr std::string_view client = "vayl-cli";
  for (std::size_t at = 0; (at = line.find(client, at)) != line.npos;) {
    at += client.size();
    // Quotes or backslashes may follow the name, then a space must. In "vayl-cli-helper" a "-"
    // follows, so the search goes on behind it.
    const std::size_t next = line.find_first_not_of("\"'\\", at);
    if (next != line.npos && line[next] == ' ') return next + 1;
  }
  return line.npos;
}

}  // namespace

async::Task<std::string> processes() {
  auto report = co_await diagnostic_provider::run({"/bin/ps", {"wwaux"}});
  report.result.output = without_secrets(report.result.output);
  co_return report.to_text();
}

std::string without_secrets(std::string_view listing) {
  static const std::string sign_in = std::string(browser_sign_in::callback_scheme) + "://";
  std::string safe;
  while (!listing.empty()) {
    std::string_view line = listing.substr(0, listing.find('\n'));
    // The minimum covers a last line without a line end.
    listing.remove_prefix(std::min(listing.size(), line.size() + 1));
    // npos is the largest value, so the minimum is the earlier place, or npos if there is neither.
    const std::size_t secret = std::min(arguments_of_client(line), end_of(sign_in, line));
    if (secret != line.npos) {
      safe += line.substr(0, secret);
      line = "REDACTED";
    }
    safe.append(line) += '\n';
  }
  return safe;
}

}  // namespace vayl_diag
