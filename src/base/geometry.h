#pragma once

/// The largest size of the source's proportions that fits the box.
void FitSizeKeepAspect(int source_width, int source_height, int box_width, int box_height,
                       int* width, int* height);
/// Where a picture of that size begins when it is centred in the box.
void CenterOffset(int width, int height, int box_width, int box_height, int* x, int* y);
