/*
 * Names the fields of the load records for the record library. SystemLoad holds the other four:
 * two in lists by app, and two as optional values.
 */
#include "machine/system_load.h"

#include "record/describe.h"

namespace machine {

DESCRIBE_RECORD(CpuPctByApp) {
  record.field("name", name);
  record.field("cpu_pct", cpu_pct);
}

DESCRIBE_RECORD(RamUsagePctByApp) {
  record.field("name", name);
  record.field("ram_used_pct", ram_used_pct);
}

DESCRIBE_RECORD(BatteryInfo) {
  record.field("battery_pct", battery_pct);
  // The setting is for this field alone; it is the one optional member of the record.
  record.field("battery_cycles", battery_cycles).omit_unset();
  record.field("battery_charging", battery_charging);
}

DESCRIBE_RECORD(WifiSignal) {
  record.field("strength_dbm", strength_dbm);
  record.field("age_secs", age_secs);
}

DESCRIBE_RECORD(SystemLoad) {
  // Set for the whole record here, not field by field; battery and wifi_signal are its optional
  // members.
  record.omit_unset();
  record.field("cpu_pct", cpu_pct);
  record.field("cpu_pct_by_app", cpu_pct_by_app);
  record.field("ram_used_pct", ram_used_pct);
  record.field("ram_used_pct_by_app", ram_used_pct_by_app);
  record.field("ram_total_kb", ram_total_kb);
  record.field("num_cpus", num_cpus);
  record.field("disk_used_pct", disk_used_pct);
  record.field("battery", battery);
  record.field("wifi_signal", wifi_signal);
}

}  // namespace machine
