#pragma once

#include "capture/mm_obj.h"

/// A source of pictures or sound. Init, Start and Stop give 0 on success.
class Captor : public CMMObj {
 public:
  using CMMObj::CMMObj;

  virtual int Init() = 0;
  virtual int Start() = 0;
  virtual int Stop() = 0;
};
