#include "dex_commands/pcap_options.h"

#include "record/describe.h"

namespace dex_commands {

DESCRIBE_RECORD(PcapOptions) {
  record.field("interfaces", interfaces);
  record.field("packet_size", packet_size);
  record.field("size_limit_mb", size_limit_mb);
  record.field("time_limit", time_limit);
  record.field("whole_packets_for", whole_packets_for).without_key();
}

}  // namespace dex_commands
