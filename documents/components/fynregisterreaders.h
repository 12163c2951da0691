// Which formats and views there are. The first client brings them, with the reader libraries that the
// defaults file names, and the last one takes them away.
//
// A reader library exports "registerDLLReader", a C function that gets the environment, a FynObject, and
// makes an object for each of its formats, of a class that derives from FynDLLReaderFactory.
#pragma once

#include "platform/fynobject.h"

// Each client does both, with its environment. What cannot be made or loaded is reported and left out.
void FynRegisterReaders(FynObject* environment);
void FynUnregisterReaders(FynObject* environment);
