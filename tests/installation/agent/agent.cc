/*
 * Passes a message with a nested id through its serialized bytes, and exits with 0 only if the id
 * comes back.
 */
#include <iostream>

#include "uplink.pb.h"

int main() {
  agent::Uplink sent;
  sent.mutable_id()->set_left(1);
  agent::Uplink received;
  received.ParseFromString(sent.SerializeAsString());
  std::cout << received.DebugString();
  return received.id().left() == 1 ? 0 : 1;
}
