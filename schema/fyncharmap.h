// The 8-bit character map: which bytes above 127 are letters, and which byte each folds to; a '-' there marks
// a sign, which texts show and words end at. It depends on the character set that the installation uses; the
// defaults file says it. Until it is set, no such byte is either.
#pragma once

class FynCharMap {
 public:
  static bool isShown(unsigned char byte) { return folds_[byte] != 0; }
  static bool isLetter(unsigned char byte) { return isShown(byte) && folds_[byte] != '-'; }
  // The upper-case form of an ASCII letter or of a letter of the map; every other byte stands for itself.
  static unsigned char fold(unsigned char byte) {
    if (byte >= 'a' && byte <= 'z') return static_cast<unsigned char>(byte - 'a' + 'A');
    return isLetter(byte) ? folds_[byte] : byte;
  }

 private:
  friend int FynInitCharMap();
  static unsigned char folds_[256];
};

// Sets the map from the system schema; 0 when the defaults file has none. Calls add up.
int FynInitCharMap();
