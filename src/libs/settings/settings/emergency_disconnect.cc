/*
 * Keeps the disconnect state up to date as reports arrive. from() passes a default state through
 * apply_update, so the first report follows the same rules as later ones. Each report replaces the
 * set of active sources instead of adding to the one held, and sources_after derives the new set
 * from the report alone.
 */
#include "settings/emergency_disconnect.h"

#include "record/describe.h"

namespace settings {
namespace {

EmergencyDisconnectSources sources_after(const EmergencyDisconnectUpdate& update) {
  // A report that does not ask for disconnection empties the set, whatever its active_sources say.
  // One that does adds its own source: {Api} reported by LocalFile becomes {Api, LocalFile}.
  if (!update.disconnect) return {};
  EmergencyDisconnectSources sources = update.active_sources;
  sources.insert(update.source);
  return sources;
}

}  // namespace

DESCRIBE_ENUMERATION(EmergencyDisconnectSource) {
  enumeration.value<EmergencyDisconnectSource::Api>("Api", "api");
  enumeration.value<EmergencyDisconnectSource::External>("External", "external");
  enumeration.value<EmergencyDisconnectSource::LocalFile>("LocalFile", "local_file");
}

std::string EmergencyDisconnectSources::to_text() const {
  std::string text;
  // The fixed order makes the text independent of the order of insertion.
  for (auto source : {EmergencyDisconnectSource::Api, EmergencyDisconnectSource::External,
                      EmergencyDisconnectSource::LocalFile}) {
    if (!contains(source)) continue;
    if (!text.empty()) text += ",";
    text += record::display_of(source);
  }
  return text;
}

std::string EmergencyDisconnectSources::to_debug() const {
  return "EmergencyDisconnectSources(" + to_text() + ")";
}

DESCRIBE_RECORD(EmergencyDisconnectUpdate) {
  record.field("disconnect", disconnect);
  record.field("timestamp", timestamp);
  record.field("poll_interval", poll_interval);
  record.field("source", source);
  record.field("active_sources", active_sources).or_default();
}

DESCRIBE_RECORD(EmergencyDisconnect) {
  record.field("disconnect", disconnect);
  record.field("timestamp", timestamp);
  record.field("poll_interval", poll_interval);
  record.field("source", source);
  record.field("active_sources", active_sources).or_default();
}

EmergencyDisconnect EmergencyDisconnect::from(const EmergencyDisconnectUpdate& update) {
  EmergencyDisconnect state;
  state.apply_update(update);
  return state;
}

void EmergencyDisconnect::apply_update(const EmergencyDisconnectUpdate& update) {
  disconnect = update.disconnect;
  timestamp = update.timestamp;
  // A state made by from() keeps its default of four hours here if the report has no interval.
  if (update.poll_interval) poll_interval = *update.poll_interval;
  source = update.source;
  active_sources = sources_after(update);
}

}  // namespace settings
