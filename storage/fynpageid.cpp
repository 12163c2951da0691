#include "storage/fynpageid.h"
