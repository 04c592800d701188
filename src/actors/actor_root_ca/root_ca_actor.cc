#include "actor_root_ca/root_ca_actor.h"

#include "bus/send.h"
#include "events/log.h"
#include "events/span.h"
#include "registration/registration.h"
#include "root_ca/account_cert_store.h"

namespace actor_root_ca {

using api_endpoints::GetCertificates;
using async::Task;
using registration::Registration;
using root_ca::AccountCertStore;

namespace {

constexpr backoff::Exponential between_attempts{
    .min_delay = std::chrono::minutes(1), .max_delay = std::chrono::hours(1), .jitter = true};

bool is_unchanged(const Registration* before, const Registration* now) {
  if (!before || !now) return before == now;
  return *before == *now && before->config.install_root_ca == now->config.install_root_ca;
}

}  // namespace

RootCaActor::RootCaActor(const async::WatchReceiver<registration::RegistrationState>& registration)
    : Actor(bus::ActorName::RootCa),
      registration_(registration.value().get_registration()),
      pauses_(between_attempts) {
  LOG_DEBUG("Initializing root-ca actor");
  inbox.handle(this, &RootCaActor::handle_registration_changed);
  inbox.handle(this, &RootCaActor::handle_fetch_and_install_request);
}

Task<> RootCaActor::run() {
  LOG_DEBUG("Starting root-ca actor loop");
  co_await fetch_certificates();
  while (inbox.is_open()) {
    co_await async::select_fair(
        inbox.next(), api_.next(),
        async::on(async::sleep_until(next_attempt_), [this] { return fetch_certificates(); }));
  }
}

Task<> RootCaActor::handle_registration_changed(registration::RegistrationChanged update) {
  SPAN_INFO(span, "handle_registration_changed");
  auto now = update.state.get_registration();
  if (is_unchanged(registration_.get(), now.get())) {
    LOG_DEBUG("Registration unchanged");
    co_return;
  }
  registration_ = std::move(now);
  co_await fetch_certificates();
}

Task<> RootCaActor::handle_fetch_and_install_request(registration::PullNewRegistrationConfig) {
  if (auto state = co_await bus::ask(registration::GetRegistrationState{})) {
    co_await handle_registration_changed({*std::move(state)});
  } else {
    LOG_WARN("Failed to fetch latest registration").with("err", state.error());
  }
}

Task<> RootCaActor::fetch_certificates() {
  SPAN_INFO(span, "fetch_certificates");
  next_attempt_ = async::never;
  if (!registration_) co_return;
  auto session =
      api_session::GuildSessionContext::try_from(api_session::session_of(*registration_));
  if (session) {
    api_.spawn(GetCertificates{*std::move(session)},
               [this](auto response) { return on_certificates(std::move(response)); });
    co_return;
  }
  auto cleared = co_await AccountCertStore::clear_all();
  if (!cleared)
    LOG_ERROR("Failed to uninstall certs for consumer").with("err", cleared.error().to_debug());
  finish(cleared.has_value());
}

Task<> RootCaActor::on_certificates(api_client::ApiClientResponse<GetCertificates> response) {
  if (!response.result) {
    LOG_ERROR("Failed to get certificates")
        .with("err", record::to_debug(response.result.error()))
        .with("req_id", response.request_id);
    co_return finish(false);
  }
  std::vector<std::string> ids;
  for (const auto& certificate : *response.result) ids.push_back(certificate.id.to_text());
  LOG_INFO("Applying account certificate(s)").with("cert_ids", ids);
  auto installed = co_await AccountCertStore::install(*std::move(response.result));
  if (!installed) LOG_ERROR("Failed to apply certificate(s)").with("err", installed.error());
  finish(installed.has_value());
}

void RootCaActor::finish(bool is_done) {
  if (is_done) {
    pauses_ = backoff::Delays(between_attempts);
  } else {
    next_attempt_ = async::after(pauses_.next().value());
  }
}

}  // namespace actor_root_ca
