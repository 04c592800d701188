#pragma once

#include <limits>
#include <memory>

#include "corvel_recovery/congestion_controller.h"
#include "corvel_recovery/delivery_rate.h"
#include "corvel_recovery/hystart.h"

namespace corvel_recovery {

// The base of the controllers that grow a window with acknowledgements and cut it at a loss (RFC
// 9002 section 7). They do not pace.
class WindowController : public CongestionController {
 public:
  WindowController(const Settings& settings, std::size_t max_datagram_size);

  std::size_t window() const final { return congestion_window_; }
  std::size_t available(std::size_t bytes_in_flight) const override;
  std::size_t send_quantum() const final;
  CongestionReport report(Instant now) const override;

  void on_packet_sent(SentPacket& packet, std::size_t bytes_in_flight) override;
  void on_feedback(const Feedback& feedback, const RttStats& rtt) final;
  void set_max_datagram_size(std::size_t size) final;
  void on_little_queued() final { delivery_rate_.on_app_limited(); }
  void on_window_full() final { app_limited_ = false; }

 protected:
  static constexpr std::size_t unlimited = std::numeric_limits<std::size_t>::max();

  // For the first loss among the packets sent since the last one. It calls reduce_window().
  virtual void on_congestion_event(std::size_t bytes_in_flight, Instant now) = 0;
  virtual void on_packets_acked(const Feedback& feedback, const RttStats& rtt) = 0;

  void reduce_window(std::size_t to, Instant now);
  bool in_recovery(const SentPacket& packet) const {
    return recovery_start_time_ && packet.time_sent <= *recovery_start_time_;
  }
  bool in_slow_start() const { return congestion_window_ < ssthresh_; }
  std::size_t slow_start_step() const;
  void consult_hystart(const SentPacket& packet, const RttStats& rtt, Instant now);

  std::size_t max_datagram_size_;
  std::size_t congestion_window_;
  std::size_t ssthresh_ = unlimited;
  std::optional<Instant> recovery_start_time_;
  bool app_limited_ = false;  // a window that is not used does not grow
  std::size_t lost_count_ = 0;
  Hystart hystart_;

 private:
  void set_ssthresh(StartupExitReason reason);

  std::size_t initial_window_packets_;
  DeliveryRate delivery_rate_;
  std::optional<StartupExit> startup_exit_;
};

std::unique_ptr<CongestionController> make_reno(const Settings& settings,
                                                std::size_t datagram_size);
std::unique_ptr<CongestionController> make_cubic(const Settings& settings,
                                                 std::size_t datagram_size);
std::unique_ptr<CongestionController> make_cwnd_max(const Settings& settings,
                                                    std::size_t datagram_size);

}  // namespace corvel_recovery
