#pragma once

#include <string>

#include "connection_quality/diagnostics.h"
#include "home/connection_trouble.h"
#include "home/ui_status_message_keeper.h"

namespace connection_quality {

struct ReportFacts {
  const Diagnostics& diagnostics;
  const home::TunnelConnectionState& tunnel;
  const home::UIStatusMessageState& status;
  const home::TroubleState& trouble;
  std::optional<vayl_ipc::OperationMode> mode;
};

// The contents of the diagnostics page as a text to paste into a ticket. Always in English.
std::string connection_report(const ReportFacts& facts, timing::WallTime now);

}  // namespace connection_quality
