#pragma once

#include "base/base_obj.h"
#include "capture/media_pkg.h"

/// Base of captors, filters and encoders: an object with a next stage, the sink, and a
/// previous one, the source.
///
/// Frames and answers travel synchronously, on the sender's thread. Their handlers only
/// record what came and wake a thread of their own.
class CMMObj : public CBaseObj {
 public:
  using CBaseObj::CBaseObj;

  virtual void SetSink(CBaseObj* sink) { Connect("EventToSink", sink); }
  virtual void SetSource(CBaseObj* source) { Connect("EventToSource", source); }
  virtual void SendToSink(ObjEvent* event, bool async) { SendSignal("EventToSink", event, async); }
  virtual void SendToSource(ObjEvent* event, bool async) {
    SendSignal("EventToSource", event, async);
  }

  /// Hands a frame or packet on. Pure, with the body that every video object wants.
  virtual void EventToSink(MediaPkg* package) = 0;
  /// Tells the source that its last package may be reused.
  virtual void EventToSource() = 0;
};

inline void CMMObj::EventToSink(MediaPkg* package) {
  ObjEvent event = MakeDataEvent(E_MEDIA_DATA, package);
  SendToSink(&event, false);
}

inline void CMMObj::EventToSource() {
  ObjEvent event{.type = E_MEDIA_CONSUMED};
  SendToSource(&event, false);
}
