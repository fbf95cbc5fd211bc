#include "base/geometry.h"

void FitSizeKeepAspect(int source_width, int source_height, int box_width, int box_height,
                       int* width, int* height) {
  if (!width || !height) return;
  *width = box_width;
  *height = box_height;
  bool same = source_width == box_width && source_height == box_height;
  if (same || source_width <= 0 || source_height <= 0) return;

  *height = static_cast<int>(static_cast<float>(box_width) * source_height / source_width + 0.5f);
  if (*height <= box_height) return;
  *height = box_height;
  *width = static_cast<int>(static_cast<float>(source_width) * box_height / source_height + 0.5f);
}

void CenterOffset(int width, int height, int box_width, int box_height, int* x, int* y) {
  *x = (box_width - width) / 2;
  *y = width == box_width ? (box_height - height) / 2 : 0;
}
