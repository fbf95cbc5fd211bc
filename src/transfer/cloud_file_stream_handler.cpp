#include "transfer/cloud_file_stream_handler.h"

#include "base/logger.h"
#include "transfer/ftc_record_reader.h"

void CCloudFileStreamHandler::Run() {
  SetThreadName("FileStreamHndl");
  FtcRecordReader reader(stream_);
  while (!stop_requested()) {
    const auto result = reader.Read();
    if (result == FtcRecordReader::Result::Record) {
      listener_(reader.json());
      continue;
    }
    if (result == FtcRecordReader::Result::TooLong)
      LogError(LOG_QMF, "[File] File stream: a record is too long");
    break;
  }
  LogInfo(LOG_QMF, "[File] FileStreamHandler run end");
}
