/*
 * Passes JSON texts through the operation and result unions and expects the same characters back.
 * That pins the names, the order of the members and the null of an absent optional.
 */
#include "mesh_dns/records.h"

#include <gtest/gtest.h>

#include "record/outcome.h"

namespace mesh_dns {
namespace {

TEST(MeshDns, KeepsItsFormOnTheWire) {
  for (std::string_view text : {R"("List")", R"({"Set":{"hostname":"a","canonical":true}})",
                                R"({"Update":{"hostname":"a","rename":null,"canonical":false}})",
                                R"({"Clear":{"hostname":null}})"}) {
    EXPECT_EQ(record::rewritten<MeshDnsOperation>(text), text);
  }
  for (std::string_view text :
       {R"({"Hostnames":[{"hostname":"a","canonical":true}]})",
        R"({"Hostname":{"hostname":"a","canonical":false}})", R"({"Cleared":null})"}) {
    EXPECT_EQ(record::rewritten<MeshDnsResult>(text), text);
  }
}

}  // namespace
}  // namespace mesh_dns
