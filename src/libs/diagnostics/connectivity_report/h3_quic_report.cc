/*
 * Turns a finished HTTP/3 exchange into indented text: addresses, version, status, headers, the
 * first piece of the body and a sentence on the packet size. That sentence is made beforehand by
 * describe_pmtu and passed in, so the two functions can be used apart.
 */
#include "connectivity_report/h3_quic_report.h"

#include <fmt/format.h>

#include <sstream>

#include "error/io_error.h"
#include "events/log.h"
#include "text/bytes.h"
#include "text/quote.h"
#include "text/utf8.h"

namespace connectivity_report {

namespace {

std::string header_lines(const http::HeaderMap& headers) {
  std::string lines;
  // A name with the values a and b gives "name=a" and then "=b", so further values are seen to
  // belong to the name above.
  for (const auto& [name, values] : headers) {
    std::string_view shown_name = name;
    for (const http::HeaderValue& value : values) {
      if (auto text = value.text()) {
        lines += fmt::format("\t{}={}\n", shown_name, *text);
      } else {
        LOG_WARN("Unable to return header value {} as string", text::quoted(value.bytes()));
      }
      shown_name = "";  // of further values
    }
  }
  return lines;
}

std::string indented_lines(const std::string& text) {
  std::istringstream lines(text);
  std::string indented;
  // A body "a\r\nb\n" becomes two indented lines without the carriage return, and the line feed at
  // its end adds no empty line.
  for (std::string line; std::getline(lines, line);) {
    if (line.ends_with('\r')) line.pop_back();
    indented += (indented.empty() ? "\t" : "\n\t") + line;
  }
  return indented;
}

}  // namespace

std::string describe_pmtu(const ip::SocketAddress& peer, std::optional<std::size_t> discovered,
                          std::error_code fragments) {
  std::string text = "not discovered (discovery did not complete)";
  if (discovered) {
    std::size_t packet = *discovered + header_size(peer);
    // Over IPv4 a payload of 1392 gives 1392 + 28 = 1420 bytes. A payload of 1472 gives exactly
    // 1500, the largest size tried, so no limit of the path was seen and no number is claimed.
    text = packet < largest_packet ? fmt::format("{} bytes", packet)
                                   : "not discovered (no probe up to 1500 bytes was dropped)";
  }
  if (fragments) {
    text += fmt::format(" (don't-fragment could not be set: {}; this may overstate the path limit)",
                        error::IoError(fragments).to_text());
  }
  return text;
}

async::Task<std::string> report_h3_quic_results(ip::SocketAddress peer, ip::SocketAddress local,
                                                http::Response response, std::string pmtu) {
  // An empty piece is shown like a failed read.
  auto body = co_await response.body.next();
  co_return fmt::format(
      "\nHeaders:\n\tserver address={}\n\tlocal address={}\n\tversion={}\n\tstatus={}\n{}"
      "\nBody:\n{}\nPMTU:\n\t{}\n",
      peer.to_text(), local.to_text(), http::to_text(response.version),
      response.status.to_text().substr(0, 3), header_lines(response.headers),
      body && !body->empty() ? indented_lines(text::lossy_utf8(text::characters_of(*body)))
                             : "\tFailed to read body",
      pmtu);
}

}  // namespace connectivity_report
