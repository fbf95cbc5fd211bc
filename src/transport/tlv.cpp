/*
 * Turns a tag value into its name through a switch, so a new tag needs its own case here.
 */
#include "transport/tlv.h"

const char* TlvTagName(unsigned tag) {
  switch (tag) {
    case TLV_ZEPAMSG:
      return "ZEPAMSG";
    case TLV_CONTROL:
      return "CONTROL";
    case TLV_VIDEO1:
      return "VIDEO1";
    case TLV_VIDEO2:
      return "VIDEO2";
    case TLV_AUDIO:
      return "AUDIO";
    case TLV_CMD_C2S:
      return "CMD_C2S";
    case TLV_CMD_S2C:
      return "CMD_S2C";
    case TLV_DATA_C2S:
      return "DATA_C2S";
    case TLV_DATA_S2C:
      return "DATA_S2C";
    case TLV_RS_QMS:
      return "RS_QMS";
    case TLV_FILE:
      return "FILE";
    case TLV_MIC:
      return "MIC";
    case TLV_CONTROL_PEN:
      return "CONTROL_PEN";
  }
  // Also reached by numbers above 255, since the parameter is wider than a tag.
  return "";
}
