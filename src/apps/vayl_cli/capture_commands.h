// The debugging commands that gather data for support.

#pragma once

#include "vayl_cli/commands.h"

namespace vayl_cli {

Command pcap_command();
Command speed_test_command();
Command qlog_command();
Command log_filter_command();
Command extra_command();

}  // namespace vayl_cli
