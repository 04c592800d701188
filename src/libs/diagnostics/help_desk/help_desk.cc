/*
 * Posts files and tickets to the help desk and turns whatever goes wrong into a Failure. Both
 * requests pass through answer_to, which tells apart a missing answer, a refusal and a text that
 * broke off. An upload then reads its token from the JSON, while a ticket is content with the
 * success itself. An upload races against a Meter that its own body feeds; a ticket has a fixed
 * time limit. The caller puts the token into the ticket, so uploads come first.
 */
#include "help_desk/help_desk.h"

#include <sys/stat.h>

#include "async/select.h"
#include "error/try.h"
#include "help_desk/metered_body.h"
#include "http_client/file_body.h"
#include "record/describe.h"

namespace help_desk {
namespace {

using namespace std::chrono_literals;
using async::Task;
using http::Method;

constexpr async::Duration longest_silence = 2min;
constexpr async::Duration ticket_limit = 1min;
constexpr std::size_t longest_answer = 1 << 20;

// Keys that are not described are skipped: {"upload": {"token": "abc", "n": 1}} yields abc.
// Without a token the reading fails, and upload() reports a foreign_answer.
struct Upload {
  std::string token;
  RECORD(Upload);
};
struct UploadResponse {
  Upload upload;
  RECORD(UploadResponse);
};

Task<Result<std::string>> answer_to(http_client::RequestBuilder request, http::Body body) {
  auto response =
      co_await std::move(request).header("accept", "application/json").send(std::move(body));
  if (!response) co_return std::unexpected(Failure{Failure::Kind::unreachable, response.error()});
  // Read before the status is looked at, so that a refusal can carry its text. If the text fails
  // as well, the refusal still wins and its answer stays empty.
  auto text = co_await response->bytes(longest_answer);
  if (!response->status.is_success()) {
    co_return std::unexpected(Failure{Failure::Kind::refused, response->status.to_text(),
                                      response->status, text.value_or("")});
  }
  if (!text) co_return std::unexpected(Failure{Failure::Kind::unreadable_answer, text.error()});
  co_return *std::move(text);
}

// Empty for a pipe, a device or a failed fstat, where st_size would not tell how much there is to
// read.
std::optional<std::uint64_t> size_of(const fs::File& file) {
  struct ::stat status{};
  if (::fstat(file.descriptor(), &status) != 0 || !S_ISREG(status.st_mode)) return {};
  return status.st_size;
}

}  // namespace

DESCRIBE_RECORD(Upload) { record.field("token", token); }
DESCRIBE_RECORD(UploadResponse) { record.field("upload", upload); }

// People's texts and files go to the help desk, and to nobody to whom it may redirect.
HelpDesk::HelpDesk(tls::ClientConfig trust, std::string origin)
    : client_({.tls = std::move(trust), .redirects = {.carries_body_to_others = false}}),
      origin_(std::move(origin)) {}

Task<Result<std::string>> HelpDesk::upload(std::string name, fs::File content, Sent on_sent) const {
  auto url = url::Url::from_text(origin_ + "/api/v2/uploads.json").value();
  url.append_query("filename", name);
  // Has to come before `content` is moved into the body below.
  const auto size = size_of(content);
  auto meter = std::make_shared<Meter>(std::move(on_sent));

  // Whichever ends first decides, and CO_TRY leaves with its failure. The body and the watcher
  // share the meter: one feeds it, the other reads it.
  auto answer = CO_TRY(co_await async::select(
      async::on(answer_to(client_.request(Method::post(), std::move(url))
                              .header("content-type", "application/binary"),
                          metered(http_client::file_body(std::move(content), size), meter)),
                [](Result<std::string> result) { return result; }),
      async::on(Meter::stalled(meter, longest_silence), []() -> Result<std::string> {
        return std::unexpected(Failure{Failure::Kind::unreachable, http::TimedOut()});
      })));

  auto read = record::from_json<UploadResponse>(answer);
  if (!read) {
    // The status keeps its default, since it has a meaning for refusals alone; the text goes along
    // to show what came instead of a token.
    co_return std::unexpected(Failure{Failure::Kind::foreign_answer, read.error(),
                                      http::StatusCode(), std::move(answer)});
  }
  co_return std::move(read->upload.token);
}

Task<Result<>> HelpDesk::create(Ticket ticket) const {
  // The connection of the last upload may lead over a network that the device has left since.
  client_.forget_connections();
  auto request = client_.request(Method::post(), origin_ + "/api/v2/requests.json")
                     .header("content-type", "application/json")
                     .timeout(ticket_limit);
  auto answer = co_await answer_to(std::move(request), ticket.to_json());
  // The ticket exists even if the text of the answer cannot be read.
  if (!answer && answer.error().kind != Failure::Kind::unreadable_answer)
    co_return std::unexpected(answer.error());
  co_return {};
}

}  // namespace help_desk
