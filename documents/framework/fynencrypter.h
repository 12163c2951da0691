// FynEncrypter: how a database protects what it stores. Both ways work in place.
#pragma once

#include <cstddef>
#include <span>

#include "platform/export.h"
#include "platform/fynobject.h"

class FYN_EXPORT FynEncrypter : public FynObject {
 public:
  // How many bytes belong together; 0 when any number can be had.
  virtual std::size_t blockSize() const = 0;
  // False, with nothing changed, when the data isn't whole blocks.
  virtual bool encrypt(std::span<char> data) = 0;
  virtual bool decrypt(std::span<char> data) = 0;

 protected:
  using FynObject::FynObject;
};
