#pragma once

#include "capture/mm_obj.h"

/// Turns what a captor delivers into packets for the transport sink. Init, Start and Stop give
/// 0 on success.
class CEncoder : public CMMObj {
 public:
  using CMMObj::CMMObj;

  virtual int Init() = 0;
  virtual int Start() = 0;
  virtual int Stop() = 0;
};
