// A window that moves and shows the time, for looking at a desktop through the service.
//
//   clock_window [X Y]
//
// Sixty times a second it draws the monotonic clock's milliseconds as a row of 24 squares, the
// highest bit first, white for 1: whoever receives a picture reads how old it is. Below them a
// bar runs to and fro.
#include <xcb/xcb.h>

#include <chrono>
#include <cstdint>
#include <cstdlib>
#include <thread>

namespace {

constexpr int kBits = 24, kSquare = 16;
constexpr int kWidth = kBits * kSquare, kHeight = 6 * kSquare, kBar = 4 * kSquare;
constexpr uint32_t kWhite = 0xFFFFFF, kBlack = 0x000000, kBlue = 0x3070C0, kGrey = 0xD8DCE2;

class Canvas {
 public:
  Canvas(int x, int y) : x_(xcb_connect(nullptr, nullptr)) {
    if (xcb_connection_has_error(x_)) exit(1);
    const xcb_screen_t* screen = xcb_setup_roots_iterator(xcb_get_setup(x_)).data;
    window_ = xcb_generate_id(x_);
    const uint32_t values[] = {screen->black_pixel, 1};
    xcb_create_window(x_, XCB_COPY_FROM_PARENT, window_, screen->root, static_cast<int16_t>(x),
                      static_cast<int16_t>(y), kWidth, kHeight, 0, XCB_WINDOW_CLASS_INPUT_OUTPUT,
                      screen->root_visual, XCB_CW_BACK_PIXEL | XCB_CW_OVERRIDE_REDIRECT, values);
    xcb_map_window(x_, window_);
    // Drawn apart and shown in one piece, so that no picture catches half of it.
    page_ = xcb_generate_id(x_);
    xcb_create_pixmap(x_, screen->root_depth, page_, window_, kWidth, kHeight);
    context_ = xcb_generate_id(x_);
    const uint32_t no_exposures = 0;
    xcb_create_gc(x_, context_, window_, XCB_GC_GRAPHICS_EXPOSURES, &no_exposures);
  }
  ~Canvas() { xcb_disconnect(x_); }
  Canvas(const Canvas&) = delete;
  Canvas& operator=(const Canvas&) = delete;

  void Fill(uint32_t colour, int x, int y, int width, int height) {
    xcb_change_gc(x_, context_, XCB_GC_FOREGROUND, &colour);
    const xcb_rectangle_t area = {static_cast<int16_t>(x), static_cast<int16_t>(y),
                                  static_cast<uint16_t>(width), static_cast<uint16_t>(height)};
    xcb_poly_fill_rectangle(x_, page_, context_, 1, &area);
  }
  bool Show() {
    xcb_copy_area(x_, page_, window_, context_, 0, 0, 0, 0, kWidth, kHeight);
    xcb_flush(x_);
    return !xcb_connection_has_error(x_);
  }

 private:
  xcb_connection_t* x_;
  xcb_window_t window_;
  xcb_pixmap_t page_;
  xcb_gcontext_t context_;
};

}  // namespace

int main(int argc, char** argv) {
  using namespace std::chrono;
  Canvas canvas(argc > 2 ? atoi(argv[1]) : 0, argc > 2 ? atoi(argv[2]) : 0);
  auto next = steady_clock::now();
  while (true) {
    const auto now = duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count();
    for (int bit = 0; bit < kBits; ++bit)
      canvas.Fill(now >> (kBits - 1 - bit) & 1 ? kWhite : kBlack, bit * kSquare, 0, kSquare,
                  kSquare);
    canvas.Fill(kGrey, 0, kSquare, kWidth, kHeight - kSquare);
    const int way = kWidth - kBar, place = static_cast<int>(now / 4 % (2 * way));
    canvas.Fill(kBlue, place < way ? place : 2 * way - place, 2 * kSquare, kBar, 3 * kSquare);
    if (!canvas.Show()) return 0;
    next += microseconds(16667);
    std::this_thread::sleep_until(next);
  }
}
