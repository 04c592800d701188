#include "vayl_edge/connector.h"

#include "dynamic_timeouts/dynamic_timeouts.h"
#include "error/try.h"
#include "events/log.h"
#include "events/span.h"
#include "vayl_edge/race.h"

namespace vayl_edge {

namespace {

using async::Task;
using edge_dialer::Dialer;
using settings::PostQuantumSupport;
using tunnel_protocol::EstablishmentResult;
using Failure = tunnel_protocol::TunnelConnectionError;

std::unexpected<Failure> failed(tunnel_protocol::ConnectionEstablishmentError cause) {
  return std::unexpected(Failure{Failure::HappyEyeballs, std::move(cause)});
}

async::Duration secondary_delay_of(const edge_dialer::EdgeTunnelRegistration& registration) {
  using enum dynamic_timeouts::TimeoutKind;
  return get(registration.id.is_team() ? secondary_protocol_race_delay_gatefold
                                       : secondary_protocol_race_delay_consumer);
}

// ---- One protocol ----

Task<SearchResult> happy_eyeballs_with_retry(Search search) {
  SPAN_DEBUG(span, "happy_eyeballs_with_retry")
      .with("protocol", search.dialer->name())
      .with("pq", search.attempt.settings.post_quantum.use_post_quantum_for_connection);
  co_return co_await happy_eyeballs_barebones_with_retry(std::move(search));
}

// ---- The winner, of one protocol or of two ----

Task<TunnelConnection::Made> make_tunnel(Winner winner, ConnectionParameters parameters) {
  if (auto upgraded = co_await winner.edge->upgrade(); !upgraded) {
    LOG_ERROR("Initial connection successful but failed to complete connection")
        .with("err", upgraded.error().to_debug());
    co_return failed(upgraded.error());
  }
  co_return co_await TunnelConnection::finish(std::move(winner), std::move(parameters));
}

// ---- Two protocols ----

struct Branch {
  bool is_primary;
  SearchResult result;
};

Task<Branch> run_branch(Search search, std::optional<async::Duration> delay) {
  if (delay) co_await async::sleep(*delay);
  co_return Branch{!delay, co_await happy_eyeballs_barebones_with_retry(std::move(search))};
}

void log_first_failure(const Branch& branch) {
  if (branch.is_primary) {
    LOG_DEBUG("Primary connection failed, waiting for secondary")
        .with("primary_err", branch.result.error());
  } else {
    LOG_DEBUG("Secondary protocol failed, waiting for primary")
        .with("secondary_err", branch.result.error());
  }
}

void log_winner(const Branch& branch, bool other_has_failed, async::Duration secondary_delay) {
  std::string_view how = "race";
  if (other_has_failed) how = branch.is_primary ? "after secondary failed" : "after primary failed";
  bool shows_delay = !branch.is_primary && !other_has_failed;
  LOG_DEBUG("{} protocol won {}, upgrading connection", branch.is_primary ? "Primary" : "Secondary",
            how)
      .with("protocol", branch.result->dialer->name())
      .with("endpoint", branch.result->peer)
      .with("secondary_delay", shows_delay ? std::optional(secondary_delay) : std::nullopt);
}

}  // namespace

EdgeConnector::EdgeConnector(Protocols protocols, ConnectorInputs inputs)
    : protocols_(protocols),
      inputs_(std::move(inputs)),
      secondary_delay_(secondary_delay_of(*inputs_.parameters.registration)),
      outcome_(std::unexpected(Failure{Failure::TimedOut})) {}

Task<std::expected<void, connect_attempt::AttemptFailure>> EdgeConnector::run(Stage stage) {
  if (protocols_.secondary) {
    LOG_DEBUG("Running protocol racing connector")
        .with("stage", stage)
        .with("primary", protocols_.primary->name())
        .with("secondary", protocols_.secondary->name())
        .with("pq_config", to_debug(inputs_.parameters.settings.post_quantum.config));
  }
  outcome_ = co_await connect_with_any_keys(stage);
  if (outcome_) co_return {};
  const Failure& error = outcome_.error();
  co_return std::unexpected(connect_attempt::AttemptFailure{
      error.is_timeout(), error.is_vnet_rejection(), error.to_debug()});
}

Task<EdgeConnector::Made> EdgeConnector::connect_with_any_keys(Stage stage) {
  const auto registration = inputs_.parameters.registration;
  Made made = co_await connect_as_allowed(stage);
  for (const auto& keys : registration->spare_keys) {
    if (made || made.error().is_vnet_rejection()) break;
    LOG_WARN("Connecting failed; trying the keys of a rotation that had no answer")
        .with("err", made.error());
    auto other = std::make_shared<edge_dialer::EdgeTunnelRegistration>(*registration);
    other->client_public_key = keys.public_key;
    other->client_secret_key = keys.secret_key;
    inputs_.parameters.registration = std::move(other);
    made = co_await connect_as_allowed(stage);
  }
  inputs_.parameters.registration = registration;
  co_return made;
}

Task<EdgeConnector::Made> EdgeConnector::connect_as_allowed(Stage stage) {
  PostQuantumSupport support = inputs_.parameters.settings.post_quantum.config;
  Made first = co_await connect(stage, support != PostQuantumSupport::Disabled);
  if (first || support != PostQuantumSupport::EnabledWithDowngrades ||
      first.error().is_vnet_rejection())
    co_return first;

  auto protocol = protocols_.primary->protocol();
  if (protocols_.secondary) {
    LOG_ERROR("PQ racing failed, trying non-PQ").with("err", first.error());
  } else {
    LOG_ERROR("{}(PQ) failed; Trying {}(non-PQ)", protocol, protocol).with("err", first.error());
  }
  Made second = co_await connect(stage, false);
  if (!second && protocols_.secondary) {
    LOG_ERROR("Non-PQ racing failed").with("err", second.error());
  } else if (!second) {
    LOG_ERROR("{}(Non-PQ) failed", protocol).with("err", second.error());
  }
  co_return second;
}

Task<EdgeConnector::Made> EdgeConnector::connect(Stage stage, bool use_post_quantum) {
  ConnectionParameters parameters = inputs_.parameters;
  parameters.settings.post_quantum.use_post_quantum_for_connection = use_post_quantum;
  parameters.settings.address_family_preference = inputs_.context.facts().address_family_preference;
  return protocols_.secondary ? race_protocols(stage, std::move(parameters))
                              : connect_single(stage, std::move(parameters));
}

Task<EdgeConnector::Made> EdgeConnector::connect_single(Stage stage,
                                                        ConnectionParameters parameters) {
  record_protocol(*protocols_.primary);
  Search search = CO_TRY(search_for(protocols_.primary, stage, parameters));
  auto winner = co_await happy_eyeballs_with_retry(std::move(search));
  if (!winner) co_return failed(winner.error());
  co_return co_await make_tunnel(*std::move(winner), std::move(parameters));
}

// A primary that fails does not bring the secondary's start forward, and a winner whose upgrade
// fails does not give the loser another chance.
Task<EdgeConnector::Made> EdgeConnector::race_protocols(Stage stage,
                                                        ConnectionParameters parameters) {
  async::Duration retry_delay = retry_policy(stage).delay;
  auto delay = std::min(secondary_delay_, async::Duration::max() - retry_delay) + retry_delay;
  LOG_DEBUG("Starting barebones protocol race")
      .with("primary", protocols_.primary->name())
      .with("secondary", protocols_.secondary->name())
      .with("secondary_delay", delay)
      .with("stage", stage);
  Search primary = CO_TRY(search_for(protocols_.primary, stage, parameters));
  Search secondary = CO_TRY(search_for(protocols_.secondary, stage, parameters));

  Race<Branch> race;
  race.add(run_branch(std::move(primary), std::nullopt));
  race.add(run_branch(std::move(secondary), delay));
  Branch branch = co_await race.next();
  if (!branch.result) {
    log_first_failure(branch);
    branch = co_await race.next();
    if (!branch.result) co_return failed(branch.result.error());
  }
  log_winner(branch, race.empty(), delay);

  record_protocol(*branch.result->dialer);
  co_return co_await make_tunnel(*std::move(branch.result), std::move(parameters));
}

tunnel_protocol::Result<Search> EdgeConnector::search_for(
    const Dialer* dialer, Stage stage, const ConnectionParameters& parameters) const {
  TRY(dialer->validate_registration(*parameters.registration));
  return Search{.dialer = dialer,
                .endpoints = dialer->restrict_endpoints(inputs_.endpoints),
                .attempt = {.registration = parameters.registration,
                            .settings = parameters.settings,
                            .status = inputs_.status},
                .stage = stage,
                .on_failed_run = inputs_.on_failed_run};
}

void EdgeConnector::record_protocol(const Dialer& dialer) const {
  inputs_.context.set(&connect_attempt::AttemptFacts::last_tunnel_protocol, dialer.protocol());
}

}  // namespace vayl_edge
