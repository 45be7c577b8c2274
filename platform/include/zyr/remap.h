#pragma once

#include <boost/utility/string_ref.hpp>
#include <string>

namespace zyr {

// The part of `to` that lies where `part` lies in `from`.
inline boost::string_ref remap(boost::string_ref part, std::string const& from,
                               std::string const& to) {
  if (part.empty()) return {};
  return {to.data() + (part.data() - from.data()), part.size()};
}

}  // namespace zyr
