/*
 * Compares the JSON of a configuration made from an empty layer with a fixed text, so that a
 * changed default or name shows up here.
 */
#include "settings/global_configuration.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "settings/optional_global_configuration.h"

namespace settings {
namespace {

// Takes a plain function pointer, which a lambda without captures converts to.
OptionalGlobalConfiguration layer(void (*set)(OptionalGlobalConfiguration& layer)) {
  OptionalGlobalConfiguration layer;
  set(layer);
  return layer;
}

GlobalConfiguration configuration(void (*set)(OptionalGlobalConfiguration& layer)) {
  return GlobalConfiguration::from(layer(set));
}

TEST(GlobalConfiguration, TakesDefaultsForWhatNoLayerSets) {
  // With the texts as clients read them.
  EXPECT_EQ(
      record::to_json(GlobalConfiguration::from({})), "");
}

}  // namespace
}  // namespace settings
