#pragma once

#include "bus/actor.h"
#include "registration/messages.h"

namespace actor_registration_verifier {

// Is told of every rotation. On this platform there is nothing for it to verify.
class RegistrationVerifierActor : public bus::Actor {
 public:
  RegistrationVerifierActor() : Actor(bus::ActorName::RegistrationVerifier) {
    inbox.handle([](const registration::RotateKeysProcessed&) {});
  }
};

}  // namespace actor_registration_verifier
