#include "session/qms_info.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "base/json.h"
#include "base/registry.h"
#include "base/test_dir.h"
#include "media/media_factory.h"

namespace {

TEST(QmsInfo, TellsWhatTheViewerShows) {
  TestDir directory;
  Registry::Instance().SetPath(directory.path() + "/global.conf");
  Registry::Instance().WriteInt("BlankScreen", 1);
  CEnvData env;
  EXPECT_EQ(
      QmsInfoJson(env, {.show_cursor = true, .captor_type = CAPTOR_VIDEO_X11, .encoder_type = 3}),
      R"({"BlankScreen":1,"CanEnableBlankScreen":1,"Fps":30,"LockInput":0,)"
      R"("ShowCursor":true,"captor":"X11","encoderProfile":0,)"
      R"("hwAcceleration":"Software","qmsOl":3})");
  EXPECT_TRUE(QmsInfoJson(env, {.captor_type = CAPTOR_VIDEO_WAYLAND})
                  .starts_with(R"({"BlankScreen":0,"CanEnableBlankScreen":0,)"));

  const struct {
    int encoder;
    const char* gpu;
    const char* name;
  } cases[] = {{4, "Mesa RADEON", "VAAPI-AMD"},
               {4, "iHD driver", "VAAPI-INTEL"},
               {4, "", "VAAPI"},
               {5, "", "NVENC"},
               {0, "amd", "--"}};
  for (const auto& c : cases) {
    env.set_gpu_name(c.gpu);
    const auto info = ParseJson(QmsInfoJson(env, {.encoder_type = c.encoder}));
    EXPECT_EQ(JsonToString(JsonMember(*info, "hwAcceleration")), c.name);
  }

  size_t size = 0;
  ItemChannel channel;
  channel.push = [&size](const std::string& path, auto) {
    size = std::filesystem::file_size(path);
    std::filesystem::remove(path);
  };
  WriteQmsInfoFile(env, channel, {});
  EXPECT_EQ(size, 64 + 8 + QmsInfoJson(env, {}).size());
}

}  // namespace
