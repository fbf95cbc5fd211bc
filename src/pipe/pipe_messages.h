#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

/// What the service and the programs beside it say to each other over local sockets.

/// The local programs that keep a connection to the service.
enum PIPE_TYPE : int {
  PIPE_GUI = 0,    // desktop program
  PIPE_AGENT = 1,  // per-user agent
  PIPE_CHAT = 2,   // chat window
};
constexpr int kPipeCount = 3;

/// The abstract socket on which the service awaits that program; empty when this edition doesn't
/// have it.
std::string PipeSocketName(PIPE_TYPE type);

/// The first record on the desktop program's socket, little-endian: {u32 magic, u32 value}.
///
/// kHelloMagic opens the pipe: `value` bytes follow, the user's name for the log, and the service
/// answers {kHelloMagic, 0}. kRequestMagic is one request of the configuration utility, `value` a
/// UtilityRequest.
constexpr uint32_t kHelloMagic = 0x69515A52;
constexpr uint32_t kRequestMagic = 0x6f534533;
constexpr size_t kFirstRecord = 8;
constexpr uint32_t kLongestHelloName = 256;

/// An upload and a new device id are answered, with {u32 1, u32 succeeded}. The connection closes
/// when the request is done, or at once when too many are waiting.
enum UtilityRequest : uint32_t {
  CLI_REQ_UPLOAD_LOG = 1,
  CLI_REQ_SET_DEVNAME = 2,
  CLI_REQ_RESET_UUID = 3,
  CLI_REQ_SET_SECURITY_OPTION = 4,
  CLI_REQ_RESTART = 5,
  CLI_REQ_RMM_CODE = 6,
  CLI_REQ_RMM_SESSION_PWD = 7,
  CLI_REQ_FORCE_DISCONNECT = 8,
};

/// A message on a pipe, little-endian: u32 magic, u32 type, u32 cmd_id, u32 size, then
/// `size` bytes of data. Texts in it are separated by zero bytes.
constexpr uint32_t kPipeMagic = 0x69515A50;
constexpr size_t kPipeHeaderSize = 16;
constexpr uint32_t kLargestPipeData = 1024000;

/// One number space for all pipes. "QMFEAT_NOTIFY" is sent by the service, except for the
/// first few, which both sides use.
enum PIPE_MSG_TYPE : int {
  QMFEAT_NOTIFY_BE_SERVER_LOGIN = 0,
  QMFEAT_NOTIFY_BE_SERVER_SECURITY_OPTION = 1,
  QMFEAT_NOTIFY_BE_SERVER_REMOVED = 3,
  QMFEAT_NOTIFY_BE_SERVER_COMPUTER_NAME = 4,
  QMFEAT_NOTIFY_BE_SERVER_LOGOFF = 5,
  QMFEAT_NOTIFY_BE_SERVER_CLIENT_TERMINATE = 6,
  QMFEAT_NOTIFY_BE_SERVER_LOGOUT = 7,
  QMFEAT_NOTIFY_BE_SERVER_UPDATE_SETTING = 8,
  QMFEAT_NOTIFY_BE_SERVER_EXIT = 11,
  QMFEAT_NOTIFY_BE_SERVER_ID_CHANGED = 12,
  QMFEAT_NOTIFY_BE_SERVER_RETRY_CONNECTING = 13,
  QMFEAT_NOTIFY_BE_SERVER_UPLOAD_LOG = 14,
  QMFEAT_NOTIFY_BE_SERVER_VERIFY_DCODE = 15,
  QMFEAT_NOTIFY_BE_SERVER_DCODE_RESULT = 16,
  QMFEAT_NOTIFY_BE_SERVER_SHARE_TOKEN = 17,
  QMFEAT_NOTIFY_BE_SERVER_SHARE_TOKEN_ERROR = 18,

  GUI_NOTIFY_QMFEAT_BLANK_SCREEN_CHANGED = 19,
  GUI_NOTIFY_QMFEAT_LOCK_KBMS_CHANGED = 20,
  GUI_NOTIFY_QMFEAT_PROXY_CHANGED = 21,
  GUI_NOTIFY_QMFEAT_GATHER_SYSTEM_INFO = 22,
  QMFEAT_NOTIFY_GUI_LOG_UPLOAD_REQUESTED = 23,
  QMFEAT_NOTIFY_GUI_PERMISSION_REQUEST = 24,
  QMFEAT_NOTIFY_GUI_CLOSE_PERMISSION_REQUEST = 25,
  QMFEAT_NOTIFY_GUI_NO_SECURITY_CODE = 26,
  QMFEAT_NOTIFY_GUI_UPDATE_INFO = 27,
  QMFEAT_NOTIFY_GUI_QLID_IS_ADMIN = 28,
  GUI_NOTIFY_QMFEAT_GUI_READY = 29,
  GUI_NOTIFY_QMFEAT_PERMISSION_RESPONSE = 30,
  GUI_NOTIFY_QMFEAT_CHECK_UPDATES = 31,
  GUI_NOTIFY_QMFEAT_QLID_IS_ADMIN = 32,
  GUI_NOTIFY_QMFEAT_CLOSE_SESSION = 33,

  QMFEAT_NOTIFY_QMCHAT_MESSAGE = 34,
  QMFEAT_NOTIFY_QMCHAT_CHAT_TRANSCRIPT = 35,
  QMCHAT_NOTIFY_QMFEAT_READY = 36,
  QMCHAT_NOTIFY_QMFEAT_EXIT = 37,
  QMCHAT_NOTIFY_QMFEAT_MESSAGE = 38,
  QMCHAT_NOTIFY_QMFEAT_CLOSE_SESSION = 39,
  QMCHAT_NOTIFY_QMFEAT_CHAT_TRANSCRIPT_FINISHED = 40,

  QMFEAT_NOTIFY_QMAGENT_START_CMPT = 1000,
  QMFEAT_NOTIFY_QMAGENT_CMPT_POLL = 1001,
  QMFEAT_NOTIFY_QMAGENT_DISCONNECT = 1002,
  QMFEAT_NOTIFY_QMAGENT_ACCESS_TOKEN = 1003,
  QMAGENT_NOTIFY_QMFEAT_CMPT_STATUS = 1500,
  QMAGENT_NOTIFY_QMFEAT_CMPT_SESSION = 1501,
  QMAGENT_NOTIFY_QMFEAT_CMPT_CLOSED = 1502,
};

/// Low 16 bits of the cmd_id of GUI_NOTIFY_QMFEAT_CHECK_UPDATES; the high ones number the dialogue.
/// QMFEAT_NOTIFY_GUI_UPDATE_INFO repeats the cmd_id, or has one of the errors.
enum UpdateStep : int {
  UPDATE_CHECK = 0,
  UPDATE_WORK_DIR = 1,
  UPDATE_RELEASE_NOTES = 2,
  UPDATE_URL = 3,
  UPDATE_CHECKSUM = 4,
  UPDATE_PACKAGE_TOOL = 5,
  UPDATE_ARCH = 6,
  UPDATE_INSTALL = 7,
  UPDATE_CLEAN_UP = 8,
  UPDATE_NETWORK_ERROR = 9,
  UPDATE_UNEXPECTED_ERROR = 10,
};

/// cmd_id of the chat window's messages: which kind of session the chat belongs to.
enum ChatKind : int { CHAT_OF_ITS_OWN = 0, CHAT_IN_SESSION = 1 };
