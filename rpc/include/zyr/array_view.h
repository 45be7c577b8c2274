#pragma once

#include <cstdint>

namespace zyr {

// Elements that belong to someone else. Whoever is given a view reads it before returning, and
// never keeps it.
template <typename T>
class array_view {
 public:
  array_view(T const* data, std::uint64_t size) : data_(data), size_(size) {}

  T const* data() const { return data_; }
  std::uint64_t size() const { return size_; }

 private:
  T const* data_;
  std::uint64_t size_;
};

}  // namespace zyr
