#pragma once

#include <cstddef>
#include <cstdint>

// The bytes of a fuzzer, read as choices. When they are used up, the choice is always 0.
class Choices {
 public:
  Choices(std::uint8_t const* bytes, std::size_t size) : next_(bytes), end_(bytes + size) {}

  bool are_over() const { return next_ == end_; }

  std::size_t Below(std::size_t limit) {
    std::size_t choice = 0;
    for (int i = 0; i < 2 && !are_over(); ++i) choice = 256 * choice + *next_++;
    return choice % limit;
  }

 private:
  std::uint8_t const* next_;
  std::uint8_t const* const end_;
};
