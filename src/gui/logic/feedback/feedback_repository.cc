/*
 * Turns one message into a help desk ticket, in steps that can each end it early. send_feedback
 * asks the daemon, checks for an objection, loads certificates, probes the help centre, gathers
 * the fields, uploads logs if they are shared, and creates the ticket last. Its answer steers the
 * queue: unreachable keeps a stored message without counting a retry, refused counts one, and
 * forbidden drops it. A correlation ID from a browser link is held until the next fields are
 * built.
 */
#include "feedback/feedback_repository.h"

#include "async/blocking.h"
#include "async/join.h"
#include "browser_sign_in/callback.h"
#include "device_info/device_info.h"
#include "device_info/identity.h"
#include "events/log.h"
#include "feedback/debug_bundle.h"
#include "fs/path.h"
#include "help_desk/compliance.h"
#include "help_desk/help_desk.h"
#include "product/version.h"
#include "record/describe.h"
#include "text/hex.h"
#include "tls_utilities/tls.h"

namespace feedback {

using async::Task;
using help_desk::Field;
using help_desk::HelpDesk;
using settings::ComplianceEnvironment;
using vayl_ipc::IpcResult;
using Fields = std::vector<help_desk::CustomField>;

namespace {

constexpr auto patience = std::chrono::seconds(10);  // with small pages

// An answer that cannot be read counts as none at all, so the message waits without using up a
// retry.
Delivery delivery_of(const help_desk::Failure& failure) {
  using enum help_desk::Failure::Kind;
  const bool is_cut_off = failure.kind == unreachable || failure.kind == unreadable_answer;
  return is_cut_off ? Delivery::unreachable : Delivery::refused;
}

// Asks just whether a response came; what it says is not looked at.
Task<bool> answers(http_client::Client client, std::string url) {
  const auto response = co_await client.get(url).send();
  co_return response.has_value();
}

// Why feedback may not be sent. Without the daemon, the managed policy tells it.
Task<std::optional<Delivery>> objection(std::optional<ComplianceEnvironment> environment) {
  // An environment known to be another one settles the matter without a look at the policy. With
  // none known the policy decides, and if that cannot be read either, the message waits rather
  // than being sent on a guess. An empty result means no objection.
  if (environment != ComplianceEnvironment::FedrampHigh) {
    if (environment) co_return std::nullopt;
    const auto is_forbidden = co_await async::blocking(help_desk::policy_wants_fedramp_high);
    if (!is_forbidden) {
      LOG_ERROR("Feedback waits until the daemon answers").with("err", is_forbidden.error());
      co_return Delivery::unreachable;
    }
    if (!*is_forbidden) co_return std::nullopt;
  }
  LOG_ERROR("{}", help_desk::fedramp_refusal);
  co_return Delivery::forbidden;
}

// Either source may have failed, and then its fields are missing while those of the other remain.
Fields describe_registration(const IpcResult<api_wire::AppSettings>& settings,
                             const IpcResult<registration::RegistrationInfo>& info) {
  Fields fields;
  if (info) {
    const std::string id = info->id.to_text();
    fields.push_back(
        {Field::account_type, std::string(record::text_of(info->account.account_type()))});
    fields.push_back({Field::public_key, text::to_hex(info->public_key)});
    fields.push_back({Field::registration_id, id.empty() ? "N/A" : id});
  }
  if (settings) {
    // The field asks for the lack, so a device with a gateway gets "false".
    fields.push_back({Field::lacks_gateway, settings->gateway_id ? "false" : "true"});
    if (const auto& id = settings->gateway_id) {
      const std::vector<std::uint8_t> bytes(id->begin(), id->end());
      fields.push_back({Field::gateway_id, text::to_hex(bytes)});
    }
    fields.push_back(
        {Field::tunnel_protocol, std::string(record::text_of(settings->vayl_tunnel_protocol))});
  }
  // Sorts these fields among themselves. Those of describe_app stand before them in the ticket, as
  // send_feedback appends these.
  std::ranges::sort(fields, {}, &help_desk::CustomField::field);
  return fields;
}

struct Uploads {
  std::vector<std::string> tokens;
  bool has_archive = false;
};

// The help desk may refuse a file and take the others. Without an answer, all of them wait for
// another time, so that no ticket comes without its archive. Fails also when no file was taken,
// although there are some.
Task<std::expected<Uploads, Delivery>> upload_logs(HelpDesk desk) {
  // The bundle must live through the loop, since its folder goes with it. Without a bundle the
  // result is empty but no failure, and the ticket goes out without logs.
  const auto bundle = co_await DebugBundle::collect();
  Uploads uploads;
  if (!bundle) co_return uploads;
  std::optional<Delivery> failed;
  for (const std::string& path : bundle->files()) {
    // Does not follow a symbolic link in place of a log. A file that cannot be opened is skipped
    // and does not count as a failure.
    auto file = fs::open_nofollow(path);
    if (!file) continue;
    auto token = co_await desk.upload(fs::file_name(path).value(), *std::move(file));
    if (token) {
      uploads.tokens.push_back(*std::move(token));
      // Set after the upload has succeeded, so other logs alone still lead to sent_without_logs.
      uploads.has_archive |= path == bundle->archive();
      continue;
    }
    LOG_ERROR("A log could not be uploaded").with("err", token.error());
    failed = delivery_of(token.error());
    if (failed == Delivery::unreachable) co_return std::unexpected(*failed);
  }
  // With three files and one refused, two tokens go on. With all three refused there is no token,
  // and the last failure is returned. If none could be opened, failed is empty and the ticket goes
  // without logs.
  if (uploads.tokens.empty() && failed) co_return std::unexpected(*failed);
  co_return uploads;
}

}  // namespace

void FeedbackRepository::handle_feedback_link(const std::string& link) {
  const auto callback = browser_sign_in::Callback::from_text(link);
  // Other values of "feedback" still open the form, but leave the held ID as it was.
  if (callback && callback->query_value("feedback") == "browser")
    correlation_id_ = callback->query_value("correlation_id");
}

Task<Delivery> FeedbackRepository::send_feedback(Feedback feedback) {
  const auto [settings, registration] =
      co_await async::join(calls_.get_app_settings(), calls_.get_registration_info());
  // Stands before the first request to the network, so a device that may not send does not even
  // probe the help centre.
  if (const auto objected = co_await objection(
          settings ? std::optional(settings->compliance_environment) : std::nullopt))
    co_return *objected;

  auto trusting = co_await async::blocking([] { return tls_utilities::platform_client_config(); });
  if (!trusting) {
    LOG_ERROR("There are no trusted certificates").with("err", trusting.error());
    co_return Delivery::unreachable;
  }
  const HelpDesk desk(*trusting);
  const http_client::Client client({.tls = *trusting, .timeout = patience});
  // Collecting takes a minute, which would be in vain.
  if (!co_await answers(client, desk.help_centre())) co_return Delivery::unreachable;

  const auto place = co_await trace_.fetch(client);
  Fields fields =
      co_await describe_app(feedback.locale, place ? place->colo : "", place ? place->loc : "");
  // Both answers of the daemon may be errors here; the ticket is then made from what the app knows
  // itself.
  std::ranges::move(describe_registration(settings, registration), std::back_inserter(fields));
  help_desk::Ticket ticket{.email = feedback.email,
                           .subject = feedback.subject,
                           .comment = {feedback.body, std::vector<std::string>()},
                           .fields = std::move(fields)};
  Delivery success = Delivery::sent;
  if (feedback.share_debug_info) {
    auto uploads = co_await upload_logs(desk);
    // Leaves before the ticket is created, so a later try does not make a second one.
    if (!uploads) co_return uploads.error();
    if (!uploads->has_archive) success = Delivery::sent_without_logs;
    ticket.comment.uploads = std::move(uploads->tokens);
  }
  const auto created = co_await desk.create(std::move(ticket));
  if (created) co_return success;
  LOG_ERROR("The help desk has not taken a ticket").with("err", created.error());
  co_return delivery_of(created.error());
}

Task<FeedbackRepository::Fields> FeedbackRepository::describe_app(std::string locale,
                                                                  std::string colo,
                                                                  std::string loc) {
  const auto system_version = co_await device_info::get_os_semver();
  const auto model =
      co_await async::blocking([] { return device_info::sysctl_by_name("hw.model"); });
  // Takes the ID out, so that it does not turn up in the ticket of an unrelated later message.
  const auto correlation_id = std::exchange(correlation_id_, std::nullopt);
  // What could not be found stands as an empty text. has_correlation_id tells a missing ID from an
  // empty one.
  co_return {{Field::system_name, "macOS"},
             {Field::platform, "macOS"},
             {Field::system_version, system_version.value_or("")},
             {Field::client_version, std::string(product::version)},
             {Field::model, model.value_or("")},
             {Field::language, std::move(locale)},
             {Field::country, std::move(loc)},
             {Field::colo, std::move(colo)},
             {Field::correlation_id, correlation_id.value_or("")},
             {Field::has_correlation_id, correlation_id ? "true" : "false"}};
}

}  // namespace feedback
