/*
 * Switches on several kinds of extra logging for one session and puts them back afterwards.
 * start() goes through the timed logs, the packet capture, the log filter and the probes in turn;
 * a part that fails is counted in the result but does not hold back the next. stop() therefore
 * cannot assume that a part began: it compares the present state with what start() noted, and
 * leaves a part alone if the two differ.
 */
#include "actor_debugging/extra_logging.h"

#include "events/log.h"
#include "settings/global_configuration.h"
#include "settings_manager/mutators.h"

namespace actor_debugging {

namespace {

constexpr const char* detailed_filter =
    "vayl_edge=trace,h3_tun=trace,h2_tun=trace,wireguard_tun=trace,tunnel_loop=trace,"
    "dns_proxy=trace,dns_log=trace,dns_resolver=trace,http_client=trace,registration=trace,"
    "actor_configuration=trace";

}  // namespace

ExtraLogging::ExtraLogging(settings_manager::VaylSettingsManager settings, LogFilter* filter,
                           PacketCaptures* captures)
    : settings_(std::move(settings)),
      filter_(*filter),
      captures_(*captures),
      connection_log_(&settings::GlobalConfiguration::qlog_log_until,
                      settings_manager::set_qlog_log_until),
      dns_log_(&settings::GlobalConfiguration::dns_log_until, settings_manager::set_dns_log_until) {
}

async::Task<bool> ExtraLogging::start(users::UserId user, bool changes_filter,
                                      async::Task<> probes) {
  bool all_work = co_await connection_log_.extend(settings_, length);
  // &= does not short-circuit, so the second log is extended even if the first could not be.
  all_work &= co_await dns_log_.extend(settings_, length);
  auto capture = co_await captures_.start({}, user);
  if (capture) {
    capture_ = {user, captures_.number_of(user)};
  } else {
    LOG_WARN("Failed to start a packet capture").with("err", capture.error());
    all_work = false;
  }

  changes_filter_ = changes_filter;
  if (changes_filter) {
    // Noted before set(), which overwrites text() at once.
    filter_before_ = filter_.text();
    all_work &= co_await filter_.set(detailed_filter);
  } else {
    LOG_INFO("Skipping dynamic log filter");
  }
  probes_ = async::spawn("extra logging probes", std::move(probes));
  LOG_INFO("Handled StartExtraLogging");
  co_return all_work;
}

async::Task<bool> ExtraLogging::stop() {
  probes_ = {};
  bool all_work = co_await connection_log_.restore(settings_);
  all_work &= co_await dns_log_.restore(settings_);
  // Clients may have ended it meanwhile, and begun another.
  if (capture_ && captures_.number_of(capture_->first) == capture_->second)
    co_await captures_.stop(capture_->first);
  // A filter that somebody else has set meanwhile stays as it is.
  if (changes_filter_ && filter_.text() == detailed_filter)
    all_work &= co_await filter_.set(std::move(filter_before_));
  LOG_INFO("Handled StopExtraLogging");
  co_return all_work;
}

}  // namespace actor_debugging
