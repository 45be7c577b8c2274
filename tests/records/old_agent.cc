#include "torvix/zyr/core_types.pb.h"
