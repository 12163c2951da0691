/*
 * fyn24b.h: the C API of the full-text engine libfyn24b.so.
 *
 * Texts are bytes in ISO 8859-1; convert others before you pass them on (iconv does it). Objects belong to
 * the application from the call that makes them to the call that deletes them; the library trusts the
 * pointers that it is given. It works for one thread at a time.
 */
#ifndef FYN24B_H
#define FYN24B_H

#include <stdio.h>

#ifdef __cplusplus
extern "C" {
#endif

/*
 * The library begins with sInit and ends with sQuit. In between, a database is found by its name in the list
 * of the client, opened, searched and read; documents go in and out in transactions. examples/ shows it all.
 *
 * A callback may call the library, too. Of a database that the running call works on it gets the status, the
 * fields, the options, the words and the counts of the transaction; all else fails there, and so do
 * sReinitEnv and sFreeHitsHistory for the client. sQuit ends only clients there that are younger than the
 * call, and a client that it ends gets no other databases.
 *
 * Functions return 1 for success and 0 for a failure where nothing else is said. What went wrong, and with
 * which file, goes to the callbacks. Handles that are null, closed or of another kind are failures too.
 */

/*
 * From where positions are counted. QOSEEK_END counts backwards, and the last one is
 *
 *   0 for sSeekDBL, sSeekToHitNumDB, sSeekHistory, sSeekExpListDB, sSeekDLDB, sSeekFldDB, and for sSeekDictDB
 *     with all open databases
 *   1 for sSeekToDocLineDB, sSeekDocRefLstDB, sTextSeek, and for sSeekDictDB with one database
 *
 * Two count forwards from there, too: for sHliSeekItem -1 is the last one, for sSeekFuzzyListDB 0 is the last
 * that was found. What leads outside stops at that end, but in the hits of all open databases it leads
 * nowhere.
 */
enum { QOSEEK_SET = 0, QOSEEK_CUR = 1, QOSEEK_END = 2 };

typedef struct sEnvironment sEnvironment; /* a client */
typedef struct sDatabase sDatabase;       /* a database, or all open ones of a client: see sOpenDB */
typedef struct sText sText;
typedef struct sToken sToken; /* a word of a text, or what stands between two */
typedef struct sTokenList sTokenList;

/*
 * Where a document is found again. Names are followed by zeros; the lengths say how much of each counts. The
 * class is the format: "FynAsciiRecord" for plain texts, "FynStddoc" for marked fields, "FynWordPerfect5_1",
 * "FynMSWord", or that of a reader of yours. In keys that you give it may be empty: then all formats look.
 * `app` says more of the format, not of the document: a database has 255 different ones at most. A record has
 * 94 bytes at most. In a file it is two numbers of 32 bits, the high byte first: its start, and its length or
 * 0. Where a reader of yours gives the length, with the blank lines behind the text, the next document of the
 * file begins there; without one it is the last.
 */
#ifndef FYN_STORAGE_KEYS
#define FYN_STORAGE_KEYS
struct sSTORAGEKEYtag {
  char className[100], app[100], cntnr[240], rec[100]; /* zeros behind the name */
  int classLength, appLength, cntnrLength, recLength;
};
#endif

/*
 * Documents of your own format, wherever they are. The descriptor says what the format is; `context` is
 * yours, and comes first in each call. startup, shutdown and release may be null. In startup, shutdown and
 * keySizes the database isn't open: it answers only for its status, fields, options and words. When release
 * is called nothing is left to ask.
 */
typedef struct FynHandlerRecordDescriptor {
  void* context;
  char name[100];                                     /* of the class in storage keys */
  int (*startup)(void* context, sDatabase* database); /* a database is opened: 1, or 0 for a failure */
  int (*shutdown)(void* context, sDatabase* database);
  /* Sets the lengths to those that your keys need at most: 1, or 0 for a failure. */
  int (*keySizes)(void* context, sDatabase* database, struct sSTORAGEKEYtag* sizes);
  /* How well you can read the document, or 0; text files answer 1, a known format 2 or 3. Complete the keys.
   */
  int (*canInstantiate)(void* context, sDatabase* database, struct sSTORAGEKEYtag* keys, int level);
  void (*release)(void* context); /* the library ends */
} FynHandlerRecordDescriptor;

/* How such a document is read. remove and close may be null. */
typedef struct FynHandlerRecordCallbacks {
  void* (*open)(void* context, struct sSTORAGEKEYtag* keys); /* your handle of the document, or null */
  int (*keys)(void* instance, struct sSTORAGEKEYtag* keys);  /* fills them in: 1, or 0 for a failure */
  /* The document leaves the database, but comes back if the transaction is aborted: keep it. 1, or 0. */
  int (*remove)(void* instance);
  /*
   * Gives the next piece of text, without zero bytes: its length, 0 at the end, -1 for a failure. A piece
   * belongs to one field, from 1 on, and *position counts the bytes of that: leave both as they are behind
   * the piece. The document begins with 0 and 0, and a call may go back to any place. Fields that the
   * database doesn't have are left out. A failure while the document is added leaves only sAbortTransDB: let
   * open refuse what can't be read, but give no text where others stand before it in the file.
   */
  int (*read)(void* instance, char* data, int capacity, int* field, unsigned* position);
  int (*size)(void* instance, int field); /* in bytes; of the whole text for field 0 */
  int (*rawRead)(void* instance, char* data, int capacity, unsigned offset);
  int (*rawSize)(void* instance);
  void (*close)(void* instance);
} FynHandlerRecordCallbacks;

/* What follows is exported. */
#pragma GCC visibility push(default)

/* Clients. */

#define FYN24B_VERSION 0x18000000u

typedef struct sINITtag {
  unsigned version; /* FYN24B_VERSION */
  /*
   * These get texts that end with a zero byte and last until they return. Each may be null. Without a
   * warning callback the internal one gets the warnings; without that one they go to the standard error, as
   * do the causes of faults. Of several clients in a process the first one also gets the causes of what fails
   * for the others.
   */
  void (*internalCallback)(char*); /* faults, with their causes */
  void (*warningCallback)(char*);
  void (*infoCallback)(char*);
  int (*interruptCallback)(void); /* asked in long operations; anything but 0 stops them */
  /* These are filled in by sInit. */
  void* errorHandler;
  int defSearchOp;   /* what joins the words of a query: 0 and, 1 or, 2 adj, 3 near, 4 same */
  int queryStemming; /* whether words of a query stand for all words with the same stem: 1 or 0 */
  int numDatabases;  /* in the list */
} sINITtag;

/*
 * Begins the work of a client; null for a failure. The first directory holds what was installed with the
 * library. The list file names the client's databases; it may be null, or not exist yet. All temporary files
 * go to the last directory. While a process has several clients, both directories are those of the first,
 * also when that one has ended.
 */
sEnvironment* sInit(const char* libraryDirectory, const char* listFile, const char* temporaryDirectory,
                    sINITtag* client);
/* Aborts open transactions, closes all databases and ends the client. Always 1 outside of callbacks. */
int sQuit(sEnvironment* environment);
/* Changes the callbacks, defSearchOp (0 to 4) and queryStemming. */
int sModEnv(sEnvironment* environment, const sINITtag* client);
/*
 * Moves the client's temporary files to new names, and opens the files of databases anew where others have
 * put new ones in their place. Not while a database is in a transaction.
 */
int sReinitEnv(sEnvironment* environment);
/* Writes the version and the time at which the library was built: 48 characters and a zero byte. */
int sGetVersion(sEnvironment* environment, char* version);

/*
 * Lets all clients of the process read documents in a format of yours, before any other format is asked. Both
 * structures are copied.
 *
 * A reader library does this for every application: it exports `void registerDLLReader(sEnvironment*)`, which
 * runs at the end of the first sInit, and line 27 of defaults.fyn names it, with its path or beside that
 * file.
 */
int sRegisterRecHandler(sEnvironment* environment, const FynHandlerRecordDescriptor* descriptor,
                        const FynHandlerRecordCallbacks* callbacks);

/* Databases. */

typedef struct sDBSTATtag {
  sDatabase* handle;
  void* errorHandler;
  char name[100];
  char path[240]; /* of its files, without ".db" */
  int reserved;
  int numDocuments;
  int fieldLimit;
  int indexStemming; /* the index holds stems in place of words */
  int queryStemming;
  int isProtected; /* a password opens it */
  int isOpen;
  int hideFieldLabels; /* lines of documents come without the names of their fields; it isn't stored */
  int noPageSets;      /* for archives: smaller files, but what changes make free is never used again */
  char language[30], territory[30], charset[32];
} sDBSTATtag;

/*
 * The list of databases that the client knows by name. sInit reads it from the list file, and only sWriteDBL
 * changes that. A cursor, from 0 on, says which one sGetDBL and sGetNameDBL tell about; they move it on, and
 * fail at the end. It keeps its number when sDelDBL takes out one before it. Relative paths begin in the
 * working directory; an open database keeps that of its opening.
 */
int sSeekDBL(sEnvironment* environment, int whence, int offset);
int sTellDBL(sEnvironment* environment); /* the cursor; -1 for an empty list */
int sNumDBL(sEnvironment* environment);
int sGetDBL(sEnvironment* environment, sDBSTATtag* status);
int sGetNameDBL(sEnvironment* environment, char name[100], char path[240], int* isOpen);
/* By its name in any case; the cursor moves behind it. The status may be null. */
int sFindDBL(sEnvironment* environment, const char* name, sDBSTATtag* status);
/*
 * Without a path it is the name. Without the file's name the definition file lies beside the database; a
 * relative name of it begins there too.
 */
int sAddDBL(sEnvironment* environment, const char* name, const char* path, const char* definitionFile);
/* Closes the database, whose exact name this is, and forgets it; its files stay. Not in a transaction. */
int sDelDBL(sEnvironment* environment, const char* name);
int sWriteDBL(sEnvironment* environment);

/*
 * Opens a database of the list, by its name in any case, for reading (mode 0) or writing (1), and tells about
 * it. One that is open already stays as it is, but for the rights of its user; a higher mode is refused. A
 * name that the list doesn't have fails without a message.
 *
 * Others may put new files in the place of an open database's: a backup, or one that was made anew. The next
 * transaction or search opens these; the current hits and document, the domain, all cursors and what the
 * highlighters of the database would find are gone then. Changes that aren't committed yet can't be any more.
 * The same goes when another user opens a database that is open, which he can't in a transaction.
 *
 * Without a name and a password the handle stands for all open databases: functions that say so take it.
 */
int sOpenDB(sEnvironment* environment, const char* name, const char* password, int mode, sDBSTATtag* status);
/*
 * Makes a database and leaves it open for writing. Set name, path, indexStemming, hideFieldLabels and
 * noPageSets. The name must be new to the list, and no other database may have the path. A file with the path
 * and ".def" behind it defines its fields and settings; without one there is one field, and the language is
 * English.
 *
 * A password protects it only when a file with the path and ".aut" behind it says who may open it, and which
 * fields he may not search or see. The creation takes any password, but later only those in this file open
 * the database. Each line begins with one, and the creation puts a hash in its place:
 *
 *   sesame DATABASE ALL READ    or WRITE, which includes it; FULL is the same as WRITE
 *   sesame FIELD notes NONE     or SEARCH or DISPLAY, which he still may; FULL is both
 *
 * Case doesn't matter in a password, and it has no blanks. A field has its whole name, in quotes where that
 * has some; a password with a line for a field that the database doesn't have opens nothing. Afterwards only
 * the user who made the database may read this file: give the right to others who are to open it. Without it
 * nobody can, nor with that of another database.
 */
int sCreateDB(sEnvironment* environment, const char* password, sDBSTATtag* status);
int sGetStatDB(sDatabase* database, sDBSTATtag* status);
/* Changes queryStemming (0 or 1) and hideFieldLabels. */
int sModDB(sDatabase* database, const sDBSTATtag* status);
/* Fails while a transaction is open. */
int sCloseDB(sDatabase* database);
/*
 * Closes the database and deletes its index; not in a transaction. What you wrote stays: documents, and the
 * files with ".def", ".aut" and ".hir". The list keeps the name; sDelDBL makes it free for another database.
 */
int sDelIndexDB(sEnvironment* environment, const char* name);

/*
 * Checks the words of an index, from the given one on or for null all, and tells the callbacks what is wrong:
 * 0 for a sound index, 1 with warnings only, 2 with errors, -2 when it was interrupted. At most so many words
 * are checked, or for 0 all; with a step above 1 only one word out of so many, by chance, and then the next.
 *
 * This function, sDumpDB and sCompareDB fail for who may not see all fields: they tell any word.
 */
enum {
  sVerifyProgress = 0x01,  /* tells how far it is, and in the end what it found */
  sVerifyWords = 0x04,     /* their order */
  sVerifyPostings = 0x08,  /* and all places where they stand */
  sVerifyDocuments = 0x10, /* and opens each document that a word stands in, which takes very long */
  sVerifyAll = 0x40,       /* doesn't stop after 30 errors */
  sVerifyNoWarnings = 0x80
};
int sVerifyDB(sDatabase* database, unsigned options, const char* word, int most, int step);

/*
 * These tell the information callback about an index; what can't be read of a damaged one is named and left
 * out. How its lists, names and free pages fill the files:
 */
int sStuffDB(sDatabase* database);
/*
 * What it holds, list by list: the number of places, for level 1 also the documents, for 2 their fields, for
 * 3 all places; for 4 how large lists fill their pages instead.
 */
int sDumpDB(sDatabase* database, int level);
/*
 * What only one of two has, "<" the first and ">" the second: 0, or 1 when it ends at a word that can't be
 * read. The options are 0, or 2 to list all words of both in place of comparing them.
 */
int sCompareDB(sDatabase* first, sDatabase* second, int options);

/*
 * Transactions. All changes of one come together, or not at all. One writer at a time, in any process,
 * changes a database; readers don't wait for him. Whatever reads begins a transaction of its own where none
 * is open. Many such calls are faster inside one; but while it is open it keeps writers waiting a little, and
 * lets the files grow.
 */
typedef struct sTRANStag {
  sDatabase* db;
  int code;  /* of the last failure: 1001 it failed, 1002 no storage keys, 1003 no such file; at first 1000 */
  int state; /* 0, or 2 when only sAbortTransDB is left */
} sTRANStag;

typedef struct sTRANSSTATtag {
  int code, state; /* sCommitTransDB leaves these two as they are */
  int wordsAdded, wordsDeleted, recordsAdded, recordsDeleted;
} sTRANSSTATtag;

/*
 * Begins to read (mode 0) or to write (1); null for a failure. *result: 1 begun, 2 the database is in a
 * transaction, 3 another process writes or has left something to recover, 0 another failure.
 */
sTRANStag* sStartTransDB(sDatabase* database, int mode, int* result);
/* Writes the index and makes the changes ready; after that they only wait to be committed. */
int sProcessTransDB(sTRANStag* transaction);
/*
 * Makes the changes last and ends the transaction: then its handle is gone, and otherwise sAbortTransDB frees
 * it. Only one that reads may come without sProcessTransDB. The counts may be null.
 */
int sCommitTransDB(sTRANStag* transaction, sTRANSSTATtag* counts);
/*
 * Ends the transaction, whatever it returns. 0 after a commit that failed: the next writer may finish it, so
 * look before you repeat it.
 */
int sAbortTransDB(sTRANStag* transaction);
int sStatTransDB(sTRANStag* transaction, sTRANSSTATtag* counts);
/*
 * Undo, or finish, what a writer that died has left. The next writer does it too: he finishes what
 * sProcessTransDB had made ready, and undoes the rest. 0 also when there is nothing to finish.
 */
int sRecoverAbortDB(sDatabase* database);
int sRecoverCommitDB(sDatabase* database);

/*
 * Copies of the index of a database, for the same documents: new databases with this path, packed afresh and
 * without what was left of removed documents. The second makes one whose files are open to changes, the third
 * one for an archive, with noPageSets; the first keeps what the original has. A relative name of a document's
 * file then begins in the directory of the copy, and partitions, field lists, thesaurus and the like need a
 * copy of the definition file, which must be there first. Access rights are copied, too; while a file with
 * other ones has their place, there is no copy. The transaction must not have changed any document; after a
 * failure only sAbortTransDB may be left.
 */
int sCopyIndexDB(sTRANStag* transaction, const char* path);
int sUnArchiveCopyIndexDB(sTRANStag* transaction, const char* path);
int sArchiveCopyIndexDB(sTRANStag* transaction, const char* path);

/*
 * Documents go in and out in transactions, each one once; searches find new ones after sProcessTransDB.
 * They stay in their files, which the database names as you do: a relative name begins in the directory of
 * the database. A file may hold several documents, and an empty one holds none, which is no failure.
 */

/*
 * Add the documents of a file. The first ones take new ids; those with "At" take ids from the given one on.
 * sAddIntoFileDB appends the source to a container, and adds what stands in that part; after a failure it
 * cuts the container back, but sAbortTransDB does not.
 */
int sAddFileDB(sTRANStag* transaction, const char* file);
int sAddFileAtDB(sTRANStag* transaction, const char* file, int docid);
int sAddIntoFileDB(sTRANStag* transaction, const char* container, const char* source);
int sAddIntoFileAtDB(sTRANStag* transaction, const char* container, const char* source, int docid);
/*
 * The same for files in the standard format, where a document replaces the one that has the same text in the
 * field that is marked as the key, in any case and with any accents. Each one needs a key, without double
 * quotes, a transaction takes each key once, and an empty file is refused.
 *
 * The file may be one that was loaded before and has changed since: what it no longer has stays until you
 * delete it, but not where Index_Size is TINY, and there documents may get new ids. Keys should then differ
 * in more than signs, zeros in front of a number, and stop words, as S and M are in English: when documents
 * move, one may take the place of another, or be there twice. With a new file for each export none of that
 * happens while the one before is there.
 */
int sAddFileByKeyDB(sTRANStag* transaction, const char* file);
int sAddFileIntoByKeyDB(sTRANStag* transaction, const char* container, const char* source);
/* Add one document by its storage keys, and give its id. */
int sAddRecordDB(sTRANStag* transaction, struct sSTORAGEKEYtag* record);
int sAddRecordAtDB(sTRANStag* transaction, struct sSTORAGEKEYtag* record, int docid);

/*
 * Replace the text of a document by another record, or by a file, which is first appended to the document's
 * container if you say so, and stays there also after a failure. A text that was edited in its place is
 * replaced by itself: a file by its name, a record by its keys with the new length in them, or 0.
 */
int sUpdRecordDB(sTRANStag* transaction, int docid, struct sSTORAGEKEYtag* record);
int sUpdRecordFromDB(sTRANStag* transaction, int docid, const char* file, int appends);

/*
 * Take a document, or all of a file, out of the database. The file stays. Where it has gone already, the
 * commit takes longer: the whole dictionary is looked through for its words.
 */
int sDelRecordDB(sTRANStag* transaction, int docid);
/* By its name as it was when it was added; 1 also when no document stands there. */
int sDelFileDB(sTRANStag* transaction, const char* container);

/* Reading documents. Each database has one that is current. */

typedef struct sDOCtag {
  int docid;
  char className[100], app[100], cntnr[240]; /* its storage keys */
  int cntnrNumber;
  char rec[100];
  int size; /* in bytes */
  sDatabase* db;
  int reserved;
} sDOCtag;

/* Makes a document the current one; the description may be null. */
int sSeekToDocDB(sDatabase* database, int docid, sDOCtag* document);
/*
 * Reads the next line, with its line end and a zero byte behind it: the field it belongs to, -1 at the end. A
 * line has 255 bytes at most; what is longer goes on in the next. With less room than 256 bytes it comes in
 * several calls, and is the current one until the last of them. Here and below, `unused` may be anything.
 */
int sGetDocLineDB(sDatabase* database, int unused, char* line, int size);

/*
 * Where that is: the field of the last line, or the one that was sought; the line and the byte that come
 * next; -1 where there is none.
 */
int sTellCurDocid(sDatabase* database); /* 0 without one */
int sTellDocFieldDB(sDatabase* database, int unused);
int sTellDocLineDB(sDatabase* database, int unused);
int sTellDocByteDB(sDatabase* database, int unused);
int sNumDocLineDB(sDatabase* database, int unused); /* may be an estimate until the last one was read */
/* To a line from the beginning, from the current one or from the end; to the first line of a field. */
int sSeekToDocLineDB(sDatabase* database, int unused, int whence, int offset);
int sSeekToDocFieldDB(sDatabase* database, int unused, int field);
/* To the next line with this text in any case: its field, or -1. */
int sFindDocLineDB(sDatabase* database, int unused, const char* text);
int sCloseDocDB(sDatabase* database);
/* Writes the stored bytes of any document to a stream. */
int sWriteDoc(sDatabase* database, int docid, FILE* stream);

/*
 * Where documents are found again. Containers are numbered from 1 on, with gaps; the count says how many
 * documents use one.
 */
typedef struct sCNTNRtag {
  int number;
  char name[240]; /* as long as that, without a zero byte */
  int count;
} sCNTNRtag;

int sGetDocKeysDB(sDatabase* database, int docid, struct sSTORAGEKEYtag* keys);
/* Changes the record key alone, for a document that has moved inside its container. */
int sUpdDocKeysDB(sTRANStag* transaction, int docid, struct sSTORAGEKEYtag keys);
int sFindCntnrDB(sDatabase* database, int number, sCNTNRtag* container);
int sNumCntnrDB(sDatabase* database); /* takes all open databases too */
/* For a file that has moved. */
int sUpdCntnrDB(sTRANStag* transaction, int number, const char* name);

/*
 * The lines that a list of hits shows for a document: its title, or what the setting "HitList" says. They
 * come with a zero byte behind them, cut to the size: -1 at the end, else 0, or the length of a title, whose
 * lines have their line ends.
 */
int sSeekToDocHdrDB(sDatabase* database, int docid);
int sGetDocHdrLineDB(sDatabase* database, int unused, char* line, int size);
int sCloseDocHdrDB(sDatabase* database);

/*
 * The references of a document to others: the lines of its fields for hypertext. Each database has one list
 * open. sGetRawRefDB gives the length of the next line, or -1; sGetDocRefTypesDB the fields of all lines from
 * the first on, and how many it has written.
 */
int sSeekDocRefLstDB(sDatabase* database, int docid, int whence, int offset);
int sGetRawRefDB(sDatabase* database, int unused, char* reference, int size);
int sGetDocRefTypesDB(sDatabase* database, int unused, int* types, int most);
int sCloseDocRefDB(sDatabase* database);

/*
 * Searching. The functions down to sSortHitsByFieldsDB take all open databases too, but for sSwapHitsDB.
 * A search of all leaves each its own current hits.
 */

/*
 * Finds the documents that a query describes and makes them the current hits: their number, or -1 for a
 * failure. They come ranked by relevance, or else the highest ids first. QUERIES.md describes the language.
 */
int sSearchDB(sDatabase* database, const char* query, int ranked);
int sGetNumHitsDB(sDatabase* database);
/* The database of the next hit, with its id; null when there is none left. */
sDatabase* sGetHitDocidDB(sDatabase* database, unsigned* docid);
/* The number of the next hit, from 0 on. At the end it is -1, or of all open databases how many there are. */
int sTellHitDB(sDatabase* database);
int sSeekToHitNumDB(sDatabase* database, int whence, int offset);
/*
 * The scores of the first hits, from 1 to 65535: how many were written. Of all open databases a 0 stands
 * behind the last one, where there is room, and counts.
 */
int sBarDB(sDatabase* database, int* scores, int count);
int sSwapHitsDB(sDatabase* database, int one, int other); /* counted from 1 */

/*
 * Puts the hits into the order of what their documents have in some fields: up to ten names with commas
 * between them, and an order for each, 1 to fall and 0 to rise. What lacks a field comes last. Numbers are
 * texts here: 10 comes before 9. Gives how many hits have a value, or -1, also when the file of one has gone;
 * for 0 nothing changes.
 */
int sSortHitsByFieldsDB(sDatabase* database, const char* fields, const int* orders, int count);

/*
 * Where the words of the current hits' query stand in a document: how many places there are, or -1 for a
 * failure; and some of them, from the first one on (0): the number written.
 */
typedef struct __attribute__((packed)) sDOCHITtag {
  unsigned field;
  unsigned short position; /* in words, from 1 on; after 65535 comes 0 */
} sDOCHITtag;

int sNumDocHitsDB(sDatabase* database, int docid);
int sGetDocHitsDB(sDatabase* database, int docid, sDOCHITtag* hits, int first, int count);
/*
 * In the current document, to the next line with a hit: its field, 0 when there is none, or -1. It passes
 * over the line that is read next: at first that is the first one.
 */
int sJmpDocDB(sDatabase* database, int docid);
/*
 * Walks through the hits in a piece of a field, `window` bytes from *position on. Begin with *length and
 * *advanced 0, and leave the rest: 2, and the bytes of the next hit, until it returns 1.
 */
int sLocateDocHitsDB(sDatabase* database, int docid, int field, int unused, int window, unsigned* position,
                     int* length, int* advanced);

/*
 * A highlighter finds the words of any query, also in files that are not in the database. The flags: 0 for
 * the fields that are indexed, 1 for all, 2 for those that are displayed; with 0x40 stop words of the text
 * are words like others; 0x80 counts the lines of every field as displayed.
 */
typedef struct sHighlighter sHighlighter;
typedef struct sHIGHLIGHTtag {
  int field;
  int line;        /* of those that are displayed, from 0 on; -1 in other fields */
  int fieldOffset; /* in bytes from the beginning of the field */
  unsigned short lineOffset, length;
} sHIGHLIGHTtag;

/* With keepStopWords the stop words of the query are searched too. Null for a failure. */
sHighlighter* sCreateHighlighterDB(sDatabase* database, const char* query, int keepStopWords);
/* Copy places from the first one on (0): the number written, or -1 for a failure. */
int sGetDocHighlights(sHighlighter* highlighter, int docid, int flags, sHIGHLIGHTtag* highlights, int first,
                      int most);
int sGetFileHighlights(sHighlighter* highlighter, const char* file, int flags, sHIGHLIGHTtag* highlights,
                       int first, int most);
int sFreeHighlighter(sHighlighter* highlighter); /* 0, or -1 for null */

/*
 * The documents that searches of one database are limited to: at first all. The first entry of a hierarchy
 * that you add takes their place. Without the last one they are all again, or none if you began with none. A
 * copy of the limits can be kept and brought back.
 */
int sSetDomainAllDB(sDatabase* database);
int sSetDomainNullDB(sDatabase* database); /* none */
int sSaveDomainDB(sDatabase* database);
int sRestoreDomainDB(sDatabase* database);

/*
 * Hierarchies: tables of contents over the documents of a database, in files that are made from an outline.
 * It has a line for each entry: the level as one digit, from 1 on, then in fixed columns the text (131
 * characters and a blank), the first and the last document (7 each), and a mark: '-' when the text goes on in
 * the next entry of this level, '=' at the end of such a text, else a blank. What lies below it follows.
 */
typedef struct FynHeirFile sHierarchy;
typedef struct sHEIRtag {
  sHierarchy* handle;
  char name[100];
  int numEntries;
} sHEIRtag;
typedef struct sHEIRSTATtag {
  char name[100];
  unsigned short deepestLevel, reserved;
  int entrySize;
} sHEIRSTATtag;

/* The number of entries, or -1; then an old file stays as it was. */
int sCreateHeirDB(sDatabase* database, const char* outline, const char* file);
/*
 * Without a file it is the database's own, which lies beside it with ".hir" behind the path, and is opened
 * and closed with it.
 */
int sOpenHeirDB(sDatabase* database, const char* file, sHEIRtag* hierarchy);
int sCloseHeirDB(sHierarchy* hierarchy);
/*
 * A cursor stands on one entry of each level, down to some level. Moving it on one level leaves none below.
 * sGetSibHeirDB moves it on after reading. The text takes 132 bytes; each of the three may be null.
 */
int sFetchSibHeirDB(sHierarchy* hierarchy, short level, char* text, int* firstDocid, int* lastDocid);
int sGetSibHeirDB(sHierarchy* hierarchy, short level, char* text, int* firstDocid, int* lastDocid);
/* To an entry below the current one of the level above, from 0 on; or with QOSEEK_CUR and 1 to the next. */
int sSeekSibHeirDB(sHierarchy* hierarchy, short level, int whence, int offset);
/* The number of the current entry, or 0; and back to an entry by its number, which gives its level or 0. */
int sTellAbsHeirDB(sHierarchy* hierarchy, short level);
int sSetCurrentHeirDB(sHierarchy* hierarchy, int entry);
/* To the deepest entry that covers a document, as all above it do: its level, or 0. */
int sFindHeirDB(sHierarchy* hierarchy, int docid);
int sFindHeirListMDB(sDatabase* database, const char* name, sHEIRSTATtag* status);
int sStatHeirMDB(sHierarchy* hierarchy, sHEIRSTATtag* status);

/* Adds the documents of the current entry to those that searches are limited to: its number, or -1. */
int sAddCurToDomainDB(sDatabase* database, sHierarchy* hierarchy, short level);
/* Takes them out again, by that number; the hierarchy may be null. */
int sDelFromDomainDB(sDatabase* database, sHierarchy* hierarchy, int entry);

/*
 * The searches of a client, the first one first; one of all open databases makes an entry for each. A query
 * refers to them by number. Only the last search of each database keeps its hits, and those that you save,
 * until the database is closed. The list grows until you clear it, which leaves the cursor where it was.
 */
typedef struct sHISTORYtag {
  unsigned value;   /* yours; 1 for a search. Queries can't refer to an entry with 5 or more */
  int number;       /* from 1 on */
  char query[2048]; /* a longer one is cut, and has no zero byte */
  int saved;
  int hitCount;
  sDatabase* database;
} sHISTORYtag;

typedef struct __attribute__((packed)) sHITtag {
  unsigned docid, flag;
  unsigned short score;
} sHITtag;

int sNumHistory(sEnvironment* environment);
int sTellHistory(sEnvironment* environment); /* the cursor, from 0 on */
int sSeekHistory(sEnvironment* environment, int whence, int offset);
int sGetHistory(sEnvironment* environment, sHISTORYtag* entry); /* at the cursor, which moves on */
/* The database must be open. Gives the new number of entries, or 0. */
int sAddHistory(sEnvironment* environment, const sHISTORYtag* entry);
/* Changes the one with its number; its hits stay. */
int sUpdHistory(sEnvironment* environment, const sHISTORYtag* entry);
int sFreeHitsHistory(sEnvironment* environment, int number);
int sClearHistory(sEnvironment* environment);
/*
 * A file has the queries, not the hits. What is restored comes behind what is there: restore before you
 * search, as queries refer to others by their numbers.
 */
int sSaveHistory(sEnvironment* environment, const char* file);
int sRestoreHistory(sEnvironment* environment, const char* file);
/* Keeps the current hits of one database with their entry. */
int sSaveAsHitsDB(sDatabase* database);
/* Copies current hits, in no certain order: how many were written. */
int sDwnLdHitsDB(sDatabase* database, sHITtag* hits, int capacity);

/*
 * A result that is yours until you free it, apart from the current hits, the history and the domain.
 * Iterators go through it, and are yours too. Functions return 0, 348233 at the end of the hits, or another
 * code for a failure.
 */
typedef struct sSearchResult sSearchResult;
typedef struct sHitIterator sHitIterator;
typedef struct sHLITEMtag {
  sDatabase* database; /* null once it is closed */
  int docid, score;
} sHLITEMtag;

int sDbCreateSearchResult(sDatabase* database, const char* query, int ranked, sSearchResult** result);
int sSrFree(sSearchResult* result);
int sSrNum(sSearchResult* result, int* count);
int sSrCreateIter(sSearchResult* result, sHitIterator** iterator);
int sHliGetItem(sHitIterator* iterator, sHLITEMtag* item); /* the next one */
int sHliSeekItem(sHitIterator* iterator, int whence, int offset);
int sHliTellItem(sHitIterator* iterator, int* position);
int sHliNum(sHitIterator* iterator, int* count);
int sHliFree(sHitIterator* iterator);
/* A number that grows with every commit, about the seconds since 1970: 0, or 1 for a failure. */
int sDbLatestTimeStamp(sDatabase* database, unsigned* time);

/* Words to choose from. One of 80 bytes or more has no zero byte behind it. */
typedef struct sWORDtag {
  char word[80];
  int weight;
} sWORDtag;

/*
 * Words that stand out in the best documents of a query, with which it would find more like them: their
 * number, at most so many of each database, or for 0 up to 911; -1 for a failure. The best ones come first.
 * These four take all open databases too.
 */
int sExpandDB(sDatabase* database, const char* query, int most);
int sNumExpListDB(sDatabase* database);
int sSeekExpListDB(sDatabase* database, int whence, int offset);
int sGetExpListDB(sDatabase* database, sWORDtag* word);

/*
 * The words of a database that are spelled like another, in their order; the weight says how much they have
 * in common. A mark, as in "wha~le", keeps the letters before it. They are looked for `chunk` at a time, up
 * to a limit, or for 0 all. With a chunk of 0 only seeking finds more: go to position 10 for the first ten,
 * and back to read them. Null when there is no word to look for.
 */
typedef struct sFuzzyList sFuzzyList;
sFuzzyList* sFindFuzzyWordsDB(sDatabase* database, const char* word, int chunk, int limit);
int sNumFuzzyListDB(sFuzzyList* list, int* count);              /* 1 when no more will be found */
int sSeekFuzzyListDB(sFuzzyList* list, int whence, int offset); /* the cursor; -1 for null */
int sGetFuzzyListDB(sFuzzyList* list, sWORDtag* word);
int sCloseFuzzyListDB(sFuzzyList* list); /* always 1 */

/* All documents, by rising ids. sNumDLDB takes all open databases too. */
int sNumDLDB(sDatabase* database);
int sSeekDLDB(sDatabase* database, int whence, int offset);
int sSetDLDB(sDatabase* database, int docid);
int sFetchDLDB(sDatabase* database, int* docid); /* the document at the cursor, which stays */
int sGetDLDB(sDatabase* database, int* docid);   /* the same, and the cursor moves on */
int sNextDLDB(sDatabase* database,
              int* docid); /* the cursor moves first; but at first to the first document */
int sPrevDLDB(sDatabase* database, int* docid);

/*
 * Fields. They have numbers from 1 on, which never change. These functions take all open databases too: then
 * the one with the most fields answers, and changes go to the fields of that name in all.
 */
typedef struct __attribute__((packed)) sFLDtag {
  int number;
  char name[30];
  int display, search, title, indexed, hypertext, key;
  char reserved;
} sFLDtag;

int sNumFldDB(sDatabase* database);
int sSeekFldDB(sDatabase* database, int whence, int offset);
int sGetFldDB(sDatabase* database, sFLDtag* field); /* at the cursor, which moves on */
int sFindFldDB(sDatabase* database, const char* name, sFLDtag* field);
/*
 * Changes display, search and title; the next commit stores it. The program keeps it until it closes the
 * database, whatever others commit; where a definition file names the fields, its marks win at an opening.
 */
int sModFldDB(sDatabase* database, const sFLDtag* field);
/*
 * The same as a text: "DISPLAY:ALL", "NOSEARCH:author, date", "TITLE:subject"; and "AUTOSTEM:1" for the
 * queries of a database. Names of fields that it doesn't have are told and passed over.
 */
int sSetOptDB(sDatabase* database, const char* option);

/*
 * The words of an index, in their order, with the number of their occurrences. Numbers have ten digits, with
 * zeros in front. Take all open databases too.
 */
typedef struct sDICTtag {
  char word[80];
  int count;
} sDICTtag;

int sNumDictDB(sDatabase* database);
int sTellDictDB(sDatabase* database); /* behind the last word it is 0, or of all open databases -1 */
/* Behind the last word is a failure, but the cursor stands there. */
int sSeekDictDB(sDatabase* database, int whence, int offset);
/* The database of the word at the cursor, which moves on; null at the end. */
sDatabase* sGetDictDB(sDatabase* database, sDICTtag* word);
/*
 * Looks a word up, of a compound word its first part, and sets only the count. The cursor goes behind it, or
 * to where it would be.
 */
sDatabase* sFindDictDB(sDatabase* database, const char* word, sDICTtag* found);

/*
 * The thesaurus that a line like "thesaurus = sea words.txt" in the definition file names; 0 for none. It is
 * a text file with a line for each word: a tab stands between it and the query that takes its place, which
 * may go on in lines that begin with a tab. Only one line for a word counts.
 */
typedef struct sTHEStag {
  char name[100], file[240];
} sTHEStag;

int sGetThesNameDB(sDatabase* database, sTHEStag* thesaurus);

/*
 * Messages. The type says who hears one, the rest what it says:
 *
 *   1 information, 2 warning, 3 and 4 severe, 5 internal    a printf format and its arguments
 *   6 internal                                              the number of a text in err_msgs.fyn, arguments
 *
 * A text has 2,000 characters at most.
 */
void sMessage(int type, ...);

/* Memory. sHeapReport, and sHeapCommand for the command "report", print its use as internal messages. */
void sHeapReport(void);
void sHeapCheck(void);
void sHeapCommand(FILE* stream, const char* command, int first, int second);

/*
 * The command line of a program, for tools on the library. The format is the program's name, or % for that
 * of argv[0], and a word for each thing that is expected: its name, ! when it must be there or % when it may,
 * and a letter that says what it is. Each word takes a pointer:
 *
 *   d o x n   int*     a decimal, octal or hexadecimal number; for n it says so itself: 15, 017 or 0x1f
 *   s         char**   a text
 *   -         int*     the name is a choice of flags: for vq%- -v or -q. The last letter sets bit 0, the one
 *                      before it bit 1. What follows without a blank are values behind the flag: o%-file!s
 *   $         int*     how many arguments the words before have used; the others are yours
 *
 * With * before the letter all that fit are taken, with , a list from one argument. Both take two pointers:
 * an int* for the number of values, and one for their array, which you free.
 *
 *   qscanargs(argc, argv, "% v%- depth%d files!*s", &verbose, &depth, &count, &files)
 *
 * It returns 1. When arguments are wrong, missing or left over it says on standard error which, and what it
 * expected, and returns 0. Clear the flags and set the defaults before.
 */
int qscanargs(int argc, char** argv, const char* format, ...);

/*
 * Words of a database. A failure is told to the application's warning callback.
 *
 * sScanTermDB and sScanWordDB give the next word from *cursor on, with a zero byte behind it, and move the
 * cursor past it. sScanTermDB gives it as the index holds it, but for the zeros in front of numbers, and
 * passes over stop words; where the index splits compound words, the parts follow one another, each with its
 * zero byte. sScanWordDB gives every word, in canonical form.
 *
 * They return 1 for a word, and once more with *outputLength 0 when no further word stands between the cursor
 * and the end. They return 0 at the end, after a failure, and when the output has no room: then *outputLength
 * is minus the size needed, and the cursor stays. At the end sScanTermDB leaves *outputLength alone.
 */
int sScanTermDB(sDatabase* database, const char* text, int textLength, int* cursor, char* output,
                int outputSize, int* outputLength);
int sScanWordDB(sDatabase* database, const char* text, int textLength, int* cursor, char* output,
                int outputSize, int* outputLength);

/* Whether a word in canonical form is a stop word: 1 or 0. */
int sStopWordDB(sDatabase* database, const char* word, int length);

/* Brings a word into canonical form in its place: 0, or 1 with *length 0 or minus the size needed. */
int sCanonizeWordDB(sDatabase* database, char* word, int size, int* length);

/* Finds the first word of the text that the last search was for: 1, and its bytes from *start to *end - 1. */
int sHighLightDB(sDatabase* database, const char* text, int* start, int* end);

/*
 * Texts, tokens and lists of tokens: how a database sees a text. Put the text into an sText, scan it into an
 * sTokenList, and take the tokens out one by one.
 *
 * Functions that make an object return null when there is no memory. Those described as giving a code return
 * 0 for success, or else the code of a message of the library.
 */

/* An empty text for the language of the database, which may be closed before the text is deleted. */
sText* sTextNew(sDatabase* database, int capacity);
int sTextDelete(sText* text); /* null is allowed; always 0 */

/* Replace the text; the position is 0 then. They give a code. */
int sTextPutZString(sText* text, const char* string);
int sTextPutBuffer(sText* text, const void* bytes, int count);
/* Replaces the second text with the first (To) or the first with the second (From); gives a code. */
int sTextToSchemaString(sText* text, sText* other);
int sTextFromSchemaString(sText* text, sText* other);

/* The bytes, until the text changes. They end with a zero byte only after sTextNullTerminate. */
char* sTextGetMemPtr(sText* text);
/* Adds a zero byte, which counts; gives a code. */
int sTextNullTerminate(sText* text);
/* Copies the text and a zero byte, cut to the size of the target; *length is what they need. Always 0. */
int sContentsAsZString(sText* text, char* target, int targetSize, int* length);

int sTextLength(sText* text);
void sTextNewLength(sText* text, int length); /* up to the capacity */
void sTextClear(sText* text);
int sTextSize(sText* text);                 /* the capacity */
int sTextResize(sText* text, int capacity); /* not below the length; gives a code */

int sTextTell(sText* text);
/* Returns the new position: the offset, that far forward or before the end, but never out of the text. */
int sTextSeek(sText* text, int whence, int offset);
/* Writes the first bytes of the other text at the position, for a negative count all; gives a code. */
int sTextPut(sText* text, sText* other, int count);
/* Drops what stands before the position, which moves to the end; always 0. */
int sTextDelBeginOfBuff(sText* text);

enum {
  sScanDecompound = 1,
  sScanStem = 2,
  sScanKeepDelimiters = 4, /* tokens for what stands between the words */
  sScanKeepStopWords = 8
};
/*
 * Scans from the position until the list is full or the text ends, and moves the position: call again while
 * it is below the length, even when the list came back empty. *firstTruncated is the first token that may go
 * on behind the end of the text, or -1. A stop word at the very end of the text comes back, marked, for the
 * same reason. Gives a code.
 */
int sTextScanTokens(sText* text, sTokenList* list, int* firstTruncated, int flags);

sTokenList* sTokenListNew(int capacity); /* 100 at least */
int sTokenListDelete(sTokenList* list);  /* null is allowed; always 0 */
int sTokenListLength(sTokenList* list);
/* Copy a token or its text out of the list. They give a code; a wrong index leaves everything as it is. */
int sTokenListGetToken(sTokenList* list, int index, sToken* token);
int sTokenListGetText(sTokenList* list, int index, sText* text);

sToken* sTokenNew(void);
int sTokenDelete(sToken* token);               /* null is allowed; always 0 */
int sTokenGetText(sToken* token, sText* text); /* gives a code */
int sTokenLength(sToken* token);
/* What the token covers of the text that was scanned. */
int sTokenSourcePosition(sToken* token);
int sTokenSourceLength(sToken* token);
/* These answer 1 or 0. */
int sTokenIsIndexTerm(sToken* token);
int sTokenIsMaybeTruncated(sToken* token);
int sTokenIsStopword(sToken* token);
int sTokenIsDelimiters(sToken* token);
int sTokenIsNumber(sToken* token, unsigned* value); /* the value may be null */
int sTokenIsStemmed(sToken* token);
/* Takes the word back to its stem; gives a code. */
int sTokenStem(sToken* token);

#pragma GCC visibility pop
#ifdef __cplusplus
}
#endif

#endif
