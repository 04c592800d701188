#include "h3_tun/connection_params.h"

#include "edge_dialer/dialer.h"
#include "events/log.h"
#include "paths/paths.h"

namespace h3_tun {
namespace {

class EdgeConnectionHook final : public corvel_async::ConnectionHook {
 public:
  EdgeConnectionHook(masque::ClientCertificateHook tls,
                     std::optional<qlog_sink::QlogCollectorHandle> collector)
      : tls_(std::move(tls)), collector_(std::move(collector)) {}

  error::Result<std::shared_ptr<SSL_CTX>> create_custom_ssl_context_builder() override {
    auto context = tls_.create_fips_compliant_context();
    if (context) return std::shared_ptr<SSL_CTX>(*std::move(context));
    LOG_ERROR("Failed to create FIPS compliant SSL Context Builder").with("err", context.error());
    return std::unexpected(context.error());
  }

  std::unique_ptr<qlog::QlogSink> create_qlog_sink(
      const corvel_async::QlogSinkRequest& request) override {
    if (!collector_) return nullptr;
    LOG_INFO("installing VaylQlogSink").with("id", request.id).with("is_server", request.is_server);
    return collector_->create_sink(request.id);
  }

 private:
  masque::ClientCertificateHook tls_;
  std::optional<qlog_sink::QlogCollectorHandle> collector_;
};

std::optional<std::string> qlog_directory() {
  auto path = paths::create_qlog_dir();
  if (!path) {
    LOG_ERROR("Qlog logging not enabled, path could not be created")
        .with("err", error::IoError(path.error()))
        .with("path", paths::qlog_path());
    return std::nullopt;
  }
  LOG_DEBUG("Enabling QLOG logging").with("path", *path);
  return *std::move(path);
}

}  // namespace

corvel_async::ConnectionParams create_connection_params(
    masque::ClientCertificateHook tls, std::optional<qlog_sink::QlogCollectorHandle> collector,
    const edge_dialer::TunnelConnectionSettings& settings,
    const edge_dialer::IdleTimeout& idle_timeout) {
  LOG_TRACE("Creating QUIC Client Connection Parmaeters")
      .with("tunnel_settings", settings)
      .with("idle_timeout", idle_timeout);
  corvel_async::QuicSettings quic;
  quic.alpn = {"h3"};
  // Any packet of the edge, even one that means nothing, would put off the idle timeout.
  quic.handshake_timeout = edge_dialer::answer_timeout;
  quic.max_idle_timeout = idle_timeout.effective();
  quic.initial_max_data = 10'000'000;
  quic.initial_max_stream_data_bidi_local = 1'000'000;
  quic.initial_max_stream_data_bidi_remote = 1'000'000;
  quic.initial_max_stream_data_uni = 1'000'000;
  quic.disable_active_migration = true;
  quic.enable_pacing = false;
  quic.respond_to_data_blocked = true;
  quic.cc_algorithm = settings::algorithm_name(settings.congestion_control());
  if (settings.pmtud) {
    quic.enable_pmtud = true;
    quic.max_recv_udp_payload_size = 1500;
    quic.max_send_udp_payload_size = 1353;
    // More than the clock can count is as good as a century.
    quic.pmtud_search_interval = std::chrono::seconds(
        std::min<std::uint64_t>(settings.pmtud->search_interval_secs, UINT32_MAX));
  }
  if (settings.fixed_mtu) {
    auto packet = std::min<std::uint64_t>(*settings.fixed_mtu, edge_dialer::largest_http3_packet);
    quic.max_recv_udp_payload_size = 1500;
    // Not larger than that MTU needs: it may have been chosen for a path that carries no more.
    quic.max_send_udp_payload_size = packet + edge_dialer::http3_overhead;
  }
  if (settings.qlog == tunnel_protocol::ConnectionLogState::Enabled)
    quic.qlog_dir = qlog_directory();
  return {.settings = std::move(quic),
          .hook = std::make_shared<EdgeConnectionHook>(std::move(tls), std::move(collector))};
}

}  // namespace h3_tun
