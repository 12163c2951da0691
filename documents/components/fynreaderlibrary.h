// What a reader library includes. It brings formats of its own to all applications of an installation:
//
//   #include "documents/components/fynreaderlibrary.h"
//
//   void registerDLLReader(sEnvironment* environment) {
//     new LetterClass(environment->errHandler());
//   }
//
// LetterClass derives from FynDLLReaderFactory. It says which documents it can read, and makes a reader for
// each: that derives from FynAbstractRCAReader, and gives the text piece by piece, each with the number of
// its field. Both get the database, whose field n is `database->fields()[n - 1]`.
//
// A file may hold many documents. The class is asked once for all of them, and makes a reader for each:
// number 0 of the record key says where it begins. The reader's `getStorageKeys` sets number 1, its length
// with the blank lines behind it, and there the next one begins. Without a length it is the last.
//
//   g++ -std=c++20 -shared -fPIC letters.cpp -o letters.so -Wl,-z,defs
//       -I/usr/local/include/fyn24b -L/usr/local/lib/fyn24b -lfyn24b
//
// With -Wl,-z,defs the linker says what is missing, and not the first client.
//
// Line 27 of defaults.fyn names the library, with its path or beside that file: "027 letters.so". Blanks
// stand between several. They are loaded with the first client, and unloaded with the last one.
// `cmake --install` writes that file anew: name the library again before any documents are added, or they
// become plain texts.
//
// A library in C includes nothing but fyn24b.h, and hands the environment to sRegisterRecHandler.
#pragma once

#include "documents/components/fyndatabaseinfo.h"
#include "documents/framework/fynabstractrcareader.h"
#include "documents/framework/fynrecordclass.h"

extern "C" FYN_EXPORT void registerDLLReader(sEnvironment* environment);
