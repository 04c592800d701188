// For tests of tunnels without a daemon: a device that the test bed's edge knows.

#pragma once

#include "bed/mac.h"
#include "registration/registration.h"

namespace test_enrolment {

registration::Registration enrol(const bed::Mac& mac, settings::VaylTunnelProtocol protocol);

}  // namespace test_enrolment
