#pragma once

#include <string>

#include "datachannel/item_channel.h"
#include "envdata/env_data.h"

/// The state of a session's media chain, as its viewer is told.
struct MediaStatus {
  bool show_cursor = false;
  int captor_type = 0;   // a CaptorKind
  int encoder_type = 0;  // an EncoderKind, 0 without a picture
  int fps_class = 3;     // 3: there is no captor
};

/// Sends the item "QMS.DAT": the host settings and the media state that the viewer shows.
void WriteQmsInfoFile(const CEnvData& env, const ItemChannel& channel, const MediaStatus& media);
/// Its payload.
std::string QmsInfoJson(const CEnvData& env, const MediaStatus& media);
