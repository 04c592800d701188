#include "actor_root_ca/root_ca_actor.h"

#include "api_endpoints/account.h"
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

bool is_unchanged(const Registration* before, const Registration* now) {
  if (!before || !now) return before == now;
  return *before == *now && before->config.install_root_ca == now->config.install_root_ca;
}

Task<> handle_api_response(api_client::ApiClientResponse<GetCertificates> response) {
  if (!response.result) {
    LOG_ERROR("Failed to get certificates")
        .with("err", record::to_debug(response.result.error()))
        .with("req_id", response.request_id);
    co_return;
  }
  std::vector<std::string> ids;
  for (const auto& certificate : *response.result) ids.push_back(certificate.id.to_text());
  LOG_INFO("Applying account certificate(s)").with("cert_ids", ids);
  if (auto installed = co_await AccountCertStore::install(*std::move(response.result)); !installed)
    LOG_ERROR("Failed to apply certificate(s)").with("err", installed.error());
}

}  // namespace

RootCaActor::RootCaActor(const async::WatchReceiver<registration::RegistrationState>& registration)
    : Actor(bus::ActorName::RootCa), registration_(registration.value().get_registration()) {
  LOG_DEBUG("Initializing root-ca actor");
  inbox.handle(this, &RootCaActor::handle_registration_changed);
  inbox.handle(this, &RootCaActor::handle_fetch_and_install_request);
}

Task<> RootCaActor::run() {
  LOG_DEBUG("Starting root-ca actor loop");
  co_await fetch_certificates();
  while (inbox.is_open()) co_await async::select_fair(inbox.next(), api_.next());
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
  if (!registration_) co_return;
  auto session =
      api_session::GuildSessionContext::try_from(api_session::session_of(*registration_));
  if (session) {
    api_.spawn(GetCertificates{*std::move(session)}, handle_api_response);
  } else if (auto cleared = co_await AccountCertStore::clear_all(); !cleared) {
    LOG_ERROR("Failed to uninstall certs for consumer").with("err", cleared.error().to_debug());
  }
}

}  // namespace actor_root_ca
