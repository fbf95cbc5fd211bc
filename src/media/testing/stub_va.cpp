// Stands in for libva and its driver: checks what it is given, and codes pictures as plain pixels
// behind the headers that the encoder has written itself.
#include <va/va.h>

#include <cstring>
#include <map>
#include <optional>
#include <vector>

#include "media/testing/pcm_slice.h"
#include "media/testing/stub_fault.h"

#define EXPORT extern "C" __attribute__((visibility("default")))

namespace {

constexpr unsigned kPadding = 64;  // the driver's rows are longer than the picture's

struct Surface {
  unsigned width, height;
  std::vector<uint8_t> pixels;
  unsigned pitch() const { return (width + kPadding - 1) / kPadding * kPadding + kPadding; }
};
struct Stored {
  VABufferType type;
  std::vector<uint8_t> data;
  VACodedBufferSegment segment{};
};

unsigned g_next = 1;
std::map<unsigned, Surface> g_surfaces;
std::map<unsigned, Stored> g_buffers;
struct Image {
  unsigned surface;
  bool own;  // made for the image alone
};
std::map<unsigned, Image> g_images;  // the image's buffer has the same number
unsigned g_target;
std::vector<unsigned> g_rendered;

VAStatus Result(const char* function) {
  return StubFails(function) ? VA_STATUS_ERROR_OPERATION_FAILED : VA_STATUS_SUCCESS;
}

unsigned MakeSurface(unsigned width, unsigned height) {
  Surface surface{width, height, {}};
  surface.pixels.resize(size_t{surface.pitch()} * height * 3 / 2);
  g_surfaces[g_next] = std::move(surface);
  return g_next++;
}

VAImage MakeImage(const Image& made) {
  const Surface& surface = g_surfaces.at(made.surface);
  VAImage image{};
  image.format.fourcc = VA_FOURCC_NV12;
  image.image_id = image.buf = g_next++;
  image.pitches[0] = image.pitches[1] = surface.pitch();
  image.offsets[1] = surface.pitch() * surface.height;
  g_images[image.buf] = made;
  return image;
}

const Stored* Find(VABufferType type) {
  for (unsigned id : g_rendered)
    if (g_buffers.at(id).type == type) return &g_buffers.at(id);
  return nullptr;
}

/// The packed header of that kind: parameter and data follow each other.
std::optional<std::pair<unsigned, std::vector<uint8_t>>> FindHeader(unsigned kind) {
  for (size_t i = 0; i + 1 < g_rendered.size(); ++i) {
    const Stored& stored = g_buffers.at(g_rendered[i]);
    if (stored.type != VAEncPackedHeaderParameterBufferType) continue;
    VAEncPackedHeaderParameterBuffer parameter;
    memcpy(&parameter, stored.data.data(), sizeof parameter);
    if (parameter.type == kind)
      return std::pair{parameter.bit_length, g_buffers.at(g_rendered[i + 1]).data};
  }
  return {};
}

}  // namespace

EXPORT VAStatus vaInitialize(VADisplay, int* major, int* minor) {
  *major = 1;
  *minor = 17;
  return Result("vaInitialize");
}
EXPORT VAStatus vaTerminate(VADisplay) {
  // Whoever leaves something behind is found by the next test that looks.
  return g_surfaces.empty() && g_buffers.empty() ? VA_STATUS_SUCCESS : (abort(), 1);
}
EXPORT const char* vaErrorStr(VAStatus) { return "stub error"; }
EXPORT const char* vaQueryVendorString(VADisplay) { return "Stub driver for Intel"; }
EXPORT VAMessageCallback vaSetErrorCallback(VADisplay, VAMessageCallback, void*) { return {}; }
EXPORT VAMessageCallback vaSetInfoCallback(VADisplay, VAMessageCallback, void*) { return {}; }
EXPORT int vaMaxNumImageFormats(VADisplay) { return 2; }
EXPORT VAStatus vaQueryImageFormats(VADisplay, VAImageFormat* formats, int* count) {
  formats[0].fourcc = VA_FOURCC_NV12;
  *count = 1;
  return VA_STATUS_SUCCESS;
}
EXPORT int vaMaxNumEntrypoints(VADisplay) { return 4; }
EXPORT VAStatus vaQueryConfigEntrypoints(VADisplay, VAProfile, VAEntrypoint* list, int* count) {
  list[0] = VAEntrypointEncSlice;
  *count = 1;
  return VA_STATUS_SUCCESS;
}
EXPORT VAStatus vaGetConfigAttributes(VADisplay, VAProfile, VAEntrypoint, VAConfigAttrib* list,
                                      int count) {
  for (int i = 0; i < count; ++i)
    list[i].value = list[i].type == VAConfigAttribRTFormat           ? VA_RT_FORMAT_YUV420
                    : list[i].type == VAConfigAttribRateControl      ? VA_RC_CBR | VA_RC_VBR
                    : list[i].type == VAConfigAttribEncPackedHeaders ? 0x1F
                                                                     : 7;
  return VA_STATUS_SUCCESS;
}
EXPORT VAStatus vaCreateConfig(VADisplay, VAProfile, VAEntrypoint, VAConfigAttrib*, int,
                               VAConfigID* id) {
  *id = 1;
  return Result("vaCreateConfig");
}
EXPORT VAStatus vaDestroyConfig(VADisplay, VAConfigID) { return VA_STATUS_SUCCESS; }

EXPORT VAStatus vaCreateSurfaces(VADisplay, unsigned, unsigned width, unsigned height,
                                 VASurfaceID* ids, unsigned count, VASurfaceAttrib*, unsigned) {
  if (Result("vaCreateSurfaces") != VA_STATUS_SUCCESS) return VA_STATUS_ERROR_ALLOCATION_FAILED;
  for (unsigned i = 0; i < count; ++i) ids[i] = MakeSurface(width, height);
  return VA_STATUS_SUCCESS;
}
EXPORT VAStatus vaDestroySurfaces(VADisplay, VASurfaceID* ids, int count) {
  for (int i = 0; i < count; ++i)
    if (g_surfaces.erase(ids[i]) != 1) abort();
  return VA_STATUS_SUCCESS;
}
EXPORT VAStatus vaCreateContext(VADisplay, VAConfigID, int, int, int, VASurfaceID*, int,
                                VAContextID* id) {
  *id = 1;
  return Result("vaCreateContext");
}
EXPORT VAStatus vaDestroyContext(VADisplay, VAContextID) { return VA_STATUS_SUCCESS; }

EXPORT VAStatus vaCreateBuffer(VADisplay, VAContextID, VABufferType type, unsigned size, unsigned,
                               void* data, VABufferID* id) {
  if (Result("vaCreateBuffer") != VA_STATUS_SUCCESS) return VA_STATUS_ERROR_ALLOCATION_FAILED;
  Stored stored{type, std::vector<uint8_t>(size)};
  if (data) memcpy(stored.data.data(), data, size);
  g_buffers[*id = g_next++] = std::move(stored);
  return VA_STATUS_SUCCESS;
}
EXPORT VAStatus vaDestroyBuffer(VADisplay, VABufferID id) {
  if (g_buffers.erase(id) != 1) abort();
  return VA_STATUS_SUCCESS;
}
EXPORT VAStatus vaMapBuffer(VADisplay, VABufferID id, void** memory) {
  if (Result("vaMapBuffer") != VA_STATUS_SUCCESS) return VA_STATUS_ERROR_OPERATION_FAILED;
  const auto image = g_images.find(id);
  *memory = image != g_images.end()
                ? static_cast<void*>(g_surfaces.at(image->second.surface).pixels.data())
                : &g_buffers.at(id).segment;
  return VA_STATUS_SUCCESS;
}
EXPORT VAStatus vaUnmapBuffer(VADisplay, VABufferID) { return VA_STATUS_SUCCESS; }
EXPORT VAStatus vaDeriveImage(VADisplay, VASurfaceID id, VAImage* image) {
  if (Result("vaDeriveImage") != VA_STATUS_SUCCESS) return VA_STATUS_ERROR_UNIMPLEMENTED;
  *image = MakeImage({id, false});
  return VA_STATUS_SUCCESS;
}
EXPORT VAStatus vaCreateImage(VADisplay, VAImageFormat*, int width, int height, VAImage* image) {
  const unsigned id = MakeSurface(static_cast<unsigned>(width), static_cast<unsigned>(height));
  *image = MakeImage({id, true});
  return VA_STATUS_SUCCESS;
}
EXPORT VAStatus vaPutImage(VADisplay, VASurfaceID surface, VAImageID image, int, int, unsigned,
                           unsigned, int, int, unsigned, unsigned) {
  g_surfaces.at(surface).pixels = g_surfaces.at(g_images.at(image).surface).pixels;
  return VA_STATUS_SUCCESS;
}
EXPORT VAStatus vaDestroyImage(VADisplay, VAImageID id) {
  const Image image = g_images.at(id);
  if (image.own) g_surfaces.erase(image.surface);
  g_images.erase(id);
  return VA_STATUS_SUCCESS;
}

EXPORT VAStatus vaBeginPicture(VADisplay, VAContextID, VASurfaceID target) {
  g_target = target;
  g_rendered.clear();
  return Result("vaBeginPicture");
}
EXPORT VAStatus vaRenderPicture(VADisplay, VAContextID, VABufferID* buffers, int count) {
  g_rendered.insert(g_rendered.end(), buffers, buffers + count);
  return Result("vaRenderPicture");
}
EXPORT VAStatus vaEndPicture(VADisplay, VAContextID) {
  VAEncPictureParameterBufferH264 picture;
  const Stored* stored = Find(VAEncPictureParameterBufferType);
  const auto slice = FindHeader(VAEncPackedHeaderSlice);
  if (!stored || !slice || !Find(VAEncSliceParameterBufferType))
    return VA_STATUS_ERROR_INVALID_PARAMETER;
  memcpy(&picture, stored->data.data(), sizeof picture);
  const bool idr = picture.pic_fields.bits.idr_pic_flag;
  if (idr != (FindHeader(VAEncPackedHeaderSequence) && FindHeader(VAEncPackedHeaderPicture)) ||
      idr != (picture.ReferenceFrames[0].picture_id == VA_INVALID_SURFACE))
    return VA_STATUS_ERROR_INVALID_PARAMETER;

  std::vector<uint8_t> coded;
  const auto append = [&coded](const std::vector<uint8_t>& unit) {
    coded.insert(coded.end(), unit.begin(), unit.end());
  };
  if (idr) {
    append(Escape(FindHeader(VAEncPackedHeaderSequence)->second));
    append(Escape(FindHeader(VAEncPackedHeaderPicture)->second));
  }
  const Surface& surface = g_surfaces.at(g_target);
  const uint8_t* luma = surface.pixels.data();
  append(MakePcmSlice(slice->second, slice->first, idr, picture.pic_init_qp,
                      {luma, luma + size_t{surface.pitch()} * surface.height, surface.pitch(),
                       surface.width, surface.height}));
  Stored& output = g_buffers.at(picture.coded_buf);
  if (coded.size() > output.data.size()) return VA_STATUS_ERROR_NOT_ENOUGH_BUFFER;
  memcpy(output.data.data(), coded.data(), coded.size());
  output.segment = {};
  output.segment.size = static_cast<uint32_t>(coded.size());
  output.segment.buf = output.data.data();
  return Result("vaEndPicture");
}
EXPORT VAStatus vaSyncSurface(VADisplay, VASurfaceID) { return Result("vaSyncSurface"); }
