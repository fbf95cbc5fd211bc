#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/base_obj.h"
#include "base/boost_asio.h"
#include "datachannel/data_channel_packet.h"
#include "datachannel/item_channel.h"
#include "envdata/env_data.h"
#include "session/qms_info.h"
#include "sessiontable/command_msg.h"
#include "sessiontable/session.h"
#include "transport/socket_stream_virtual.h"

/// The parts that a remote session is put together from, as session control sees them.
///
/// A part begins its work in Start and ends it in Stop, which waits for its threads and comes
/// once, also when Start did not. All other operations may be called from any thread, even
/// after Stop.
class SessionPart {
 public:
  using Time = std::chrono::steady_clock::time_point;
  static constexpr Time kNever = Time::min();

  virtual ~SessionPart() = default;
  /// False ends the session.
  virtual bool Start() { return true; }
  virtual void Stop() {}
};

/// The viewer's mouse and keyboard, which wait for CEnvData::rights_known_ and do nothing without
/// remote_control_.
class SessionInput : public SessionPart {
 public:
  /// Lets go of all that the viewer holds down. Waits for a desktop that hangs.
  virtual void ReleaseAll() = 0;
  virtual void SyncKeyboardLocks(bool caps, bool num, bool scroll) = 0;
  virtual Time last_input() const { return kNever; }
  /// For drag and drop, which plays a part of the viewer's.
  virtual void MouseMove(int16_t /*x*/, int16_t /*y*/, bool /*relative*/) {}
  virtual void MouseClick(uint8_t /*button*/, bool /*pressed*/) {}
  virtual bool IsPressed(uint8_t /*button*/) const { return false; }
  virtual void InjectKeycode(uint8_t /*keycode*/, bool /*pressed*/) {}
};

/// Picture and sound.
class SessionMedia : public SessionPart {
 public:
  /// Takes EVENT_CURSOR_BLENDING, EVENT_TRANSPORT_CONFIG and EVENT_ENCODER_PROFILE. As a child
  /// of the session it also gets EVENT_SWITCH_MONITOR.
  virtual CBaseObj& events() = 0;
  virtual MediaStatus status() const = 0;
  virtual bool CanBlendCursor() const { return false; }
  /// The viewer has switched its microphone on.
  virtual void InitRemoteMic() {}
  virtual void EnableRemoteMic(bool /*on*/) {}
};

/// The data channel, which carries item files. Sends the session EVENT_ITEM_RECEIVED for each
/// that has arrived, and EVENT_FILE_PACKET and EVENT_FILE_ITEM_DONE for the file browser.
class SessionDataChannel : public SessionPart {
 public:
  /// With the session's own feature word. Others may hold it longer than the session lives.
  virtual std::shared_ptr<ItemChannel> items() = 0;
  /// Where received items lie.
  virtual std::string work_dir() const = 0;
  virtual Time last_receive() const { return kNever; }
};

/// The viewer's file browser.
class SessionFiles : public SessionPart {
 public:
  /// Whose files are shown from now on. Empty, as at first: nobody's.
  virtual void SetUser(const std::string& user, bool hidden_files) = 0;
  /// A request of the viewer, which came on the data channel.
  virtual void HandlePacket(const DataChannelPacket& packet) = 0;
};

/// Large files, which travel on channels of their own.
class SessionTransfers : public SessionPart {
 public:
  enum Directions : int { NO_LIMIT = 0, UPSTREAM = 1, DOWNSTREAM = 2, NEITHER = 4 };
  static int Allowed(const SessionPermission& permission) {
    const bool up = permission.Test(PERMIT_FILE_UPSTREAM);
    const bool down = permission.Test(PERMIT_FILE_DOWNSTREAM);
    // Older back ends allow files as a whole and know no directions.
    if (!up && !down) return permission.Test(PERMIT_FILE_TRANSFER) ? NO_LIMIT : NEITHER;
    return (up ? UPSTREAM : 0) | (down ? DOWNSTREAM : 0);
  }
  virtual void SetTransferControl(int directions) = 0;
  /// Whether files are still on their way.
  virtual bool busy() const { return false; }
  virtual bool AddAction(int64_t session_id, int channel, const std::string& request,
                         const void* data, size_t size) = 0;
};
/// What a SessionTransfers reports, during AddAction.
struct TransferEvents {
  std::function<void(int64_t session_id, const FileTransferRecord&)> finished;
  /// See SessionDragDrop::OnUpload.
  std::function<void(const std::string& file_id, uint64_t size, const std::string& path)> upload;
};

class SessionPrinter : public SessionPart {
 public:
  virtual void SetRemotePrintEnabled(bool on) = 0;
};

class SessionClipboard : public SessionPart {
 public:
  /// The content of a received item becomes the desktop's selection.
  virtual void Apply(const std::string& path) = 0;
  /// Sends the viewer what a program of the desktop offers, if anything, and then hands on the
  /// files that were copied with it, maybe none. A viewer who may not get files is told of none.
  /// Returns at once: the program may take its time.
  virtual void Send(std::function<void(const std::vector<std::string>& files)> copied) = 0;
  virtual void StopSelectionOwner() = 0;
};

/// Files that are dragged or pasted between the two desktops. Stop ends this session's only.
class SessionDragDrop : public SessionPart {
 public:
  virtual void HandleRequestFile(const std::string& path) = 0;
  virtual void OfferFiles(const std::vector<std::string>& files) = 0;
  /// A program of the desktop gets that file now: the viewer uploads it to `path`.
  virtual void OnUpload(const std::string& /*file_id*/, uint64_t /*size*/,
                        const std::string& /*path*/) {}
};

/// What a new part may use. Parts come into being in the order of SessionParts; those made
/// before are here, null when the session has none.
struct SessionContext {
  CBaseObj* session = nullptr;  // to be the parent of event objects; outlives all parts
  std::shared_ptr<BoostAsio> pool;
  std::shared_ptr<CEnvData> env;
  std::shared_ptr<SessionInput> input;
  std::shared_ptr<SessionDataChannel> data;
  std::shared_ptr<SessionClipboard> clipboard;
  std::shared_ptr<SessionFiles> files;
};

/// Makes the parts of each new session. src/service fills in the real ones, each behind an adapter.
///
/// An empty function is a part that does not exist: sessions go without it and refuse what needs
/// it. A null result is a part that failed, which ends the session.
struct SessionParts {
  template <typename Part>
  using Maker = std::function<std::shared_ptr<Part>(const SessionContext&)>;

  Maker<SessionInput> input;
  Maker<SessionMedia> media;
  Maker<SessionDataChannel> data;  // with a negotiated data channel; all below need it
  Maker<SessionPrinter> printer;
  Maker<SessionClipboard> clipboard;
  Maker<SessionFiles> files;         // with a command channel too
  Maker<SessionDragDrop> drag_drop;  // with files and input

  /// Needs nothing.
  std::function<std::shared_ptr<SessionTransfers>(const SessionContext&, TransferEvents)> transfers;
};
