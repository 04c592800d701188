/*
 * Turns ConnectionParams into the corvel::Config that a connection is made with. make_config first
 * obtains a Config with its TLS context, since everything else is set on that object, then applies
 * the protocol names, transport parameters, congestion control and tuning. A step that can fail is
 * wrapped in TRY, so the first failure is returned and no half-filled Config gets out.
 */
#include "corvel_async/settings.h"

#include <cstdlib>

#include "error/try.h"
#include "events/log.h"

namespace corvel_async {
namespace {

error::Result<corvel::Config> with_tls(const ConnectionParams& params) {
  if (params.hook) {
    // A context from the hook returns from here, before the certificate files are looked at, so
    // tls_cert has no effect then.
    if (auto context = TRY(params.hook->create_custom_ssl_context_builder())) {
      return TRY(
          corvel::Config::with_boring_ssl_ctx_builder(corvel::protocol_version, context.get()));
    }
  }
  corvel::Config config = TRY(corvel::Config::create());
  if (params.tls_cert) {
    TRY(config.load_cert_chain_from_pem_file(params.tls_cert->cert));
    TRY(config.load_priv_key_from_pem_file(params.tls_cert->private_key));
  }
  return config;
}

void set_transport_parameters(corvel::Config& config, const QuicSettings& settings) {
  // The quotient is a plain count of milliseconds: the default of 56 s gives 56000. Without a
  // value the Config keeps its own.
  if (settings.max_idle_timeout)
    config.set_max_idle_timeout(*settings.max_idle_timeout / std::chrono::milliseconds(1));
  config.enable_dgram(settings.enable_dgram, settings.dgram_recv_max_queue_len,
                      settings.dgram_send_max_queue_len);
  config.set_disable_active_migration(settings.disable_active_migration);
  config.set_max_recv_udp_payload_size(settings.max_recv_udp_payload_size);
  config.set_initial_max_data(settings.initial_max_data);
  config.set_initial_max_stream_data_bidi_local(settings.initial_max_stream_data_bidi_local);
  config.set_initial_max_stream_data_bidi_remote(settings.initial_max_stream_data_bidi_remote);
  config.set_initial_max_stream_data_uni(settings.initial_max_stream_data_uni);
  config.set_initial_max_streams_bidi(settings.initial_max_streams_bidi);
  config.set_initial_max_streams_uni(settings.initial_max_streams_uni);
  config.set_active_connection_id_limit(settings.active_connection_id_limit);
  config.set_ack_delay_exponent(settings.ack_delay_exponent);
  // Already a count of milliseconds, so it is not divided as the idle timeout is.
  config.set_max_ack_delay(settings.max_ack_delay);
}

void set_tuning(corvel::Config& config, const QuicSettings& settings) {
  config.set_max_send_udp_payload_size(settings.max_send_udp_payload_size);
  config.recovery.initial_congestion_window_packets = settings.initial_congestion_window_packets;
  config.recovery.enable_relaxed_loss_threshold = settings.enable_relaxed_loss_threshold;
  config.recovery.hystart = settings.enable_hystart;
  config.recovery.pacing = settings.enable_pacing;
  config.recovery.max_pacing_rate_mbps = settings.max_pacing_rate;
  config.pmtu_discovery = settings.enable_pmtud;
  config.pmtud_max_probes = settings.pmtud_max_probes;
  // An empty optional compares less than any value, so none and zero both fail this test and leave
  // the Config's interval alone.
  if (settings.pmtud_search_interval > Duration::zero())
    config.pmtud_raise_interval = settings.pmtud_search_interval;
  config.connection_window_ceiling = settings.max_connection_window;
  config.stream_window_ceiling = settings.max_stream_window;
  config.respond_to_data_blocked = settings.respond_to_data_blocked;
  config.track_peer_stream_limit = settings.send_streams_blocked;
  config.grease = settings.grease;
  config.amplification_factor = settings.amplification_factor;
  config.send_capacity_scale = settings.send_capacity_multiplier;
  config.max_pending_path_challenges = settings.path_challenge_recv_max_queue_len;
  config.stateless_reset_key = settings.stateless_reset_key;
  config.unknown_transport_params_limit = settings.unrecognized_transport_params_capacity;
}

}  // namespace

error::Result<corvel::Config> make_config(const ConnectionParams& params) {
  const QuicSettings& settings = params.settings;
  if (settings.keylog_file || std::getenv("SSLKEYLOGFILE")) {
    LOG_WARN(
        "SSLKEYLOGFILE is set, but `--cfg capture_keylogs` was not enabled. No keys will be "
        "logged.");
  }
  corvel::Config config = TRY(with_tls(params));
  TRY(config.set_application_protos(settings.alpn));
  set_transport_parameters(config, settings);
  // The name can be refused, and set_tuning has no way to return a failure, so this step stays out
  // here.
  TRY(config.set_cc_algorithm_name(settings.cc_algorithm));
  set_tuning(config, settings);
  // Only ever switched on: false leaves a hook's context as it was made, while true applies to
  // that context as well.
  if (settings.verify_peer) config.verify_peer(true);
  if (settings.enable_early_data) config.enable_early_data();
  return config;
}

}  // namespace corvel_async
