#pragma once

#include <functional>
#include <vector>

// What is measured: the messages of one call, once exchanged between a stub and a service over the
// in-process channel, and once made, encoded and parsed by hand.
struct Exchange {
  char const* name;
  std::function<void()> call;
  std::function<void()> by_hand;
};

std::vector<Exchange> Exchanges();
