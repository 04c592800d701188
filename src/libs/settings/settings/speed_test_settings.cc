#include "settings/speed_test_settings.h"

#include "record/describe.h"
#include "settings/keyed_address.h"

namespace settings {

DESCRIBE_RECORD(SpeedTestServersSettings) {
  record.field("throughput_base_url", throughput_base_url);
  record.field("turn_server_host_with_port", turn_server_host_with_port);
  record.field("turn_cred_request_url", turn_cred_request_url);
}

DESCRIBE_RECORD(SpeedTestSettings) {
  record.field("include_servers", include_servers);
  record.field("include_ips", include_ips).as(to_keyed, from_keyed).or_default();
  record.field("exclude_servers", exclude_servers);
  record.field("exclude_ips", exclude_ips).as(to_keyed, from_keyed).or_default();
}

}  // namespace settings
