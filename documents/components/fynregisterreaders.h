// Which formats and views there are. The first client brings them, with the reader libraries that the
// defaults file names (fynreaderlibrary.h), and the last one takes them away.
#pragma once

#include "documents/components/fyndatabaseinfo.h"

// Each client does both, with an environment that is ready for use. What cannot be made or loaded is reported
// and left out.
void FynRegisterReaders(sEnvironment* environment);
void FynUnregisterReaders(sEnvironment* environment);
