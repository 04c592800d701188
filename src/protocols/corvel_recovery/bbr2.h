#pragma once

#include <memory>

#include "corvel_recovery/congestion_controller.h"

namespace corvel_recovery {

// BBRv2 (draft-cardwell-iccrg-bbr-congestion-control-02), with its pacer. It sends at the rate that
// it has measured, where the window controllers send until something is lost. network_model.h
// measures, bbr_modes.h steers.
std::unique_ptr<CongestionController> make_bbr2(const Settings& settings,
                                                std::size_t datagram_size);

}  // namespace corvel_recovery
