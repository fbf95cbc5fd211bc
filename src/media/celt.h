#pragma once

#include <cstdint>

/// The CELT 0.7 library, which comes without headers. Frames hold `frame_size` samples of each
/// channel; results below 0 are errors.
extern "C" {
struct CELTMode;
struct CELTEncoder;
struct CELTDecoder;

constexpr int CELT_SET_VBR_RATE_REQUEST = 6;  // int32: bit/s

CELTMode* celt_mode_create(int32_t sample_rate, int frame_size, int* error);
void celt_mode_destroy(CELTMode* mode);
CELTEncoder* celt_encoder_create(const CELTMode* mode, int channels, int* error);
void celt_encoder_destroy(CELTEncoder* encoder);
int celt_encoder_ctl(CELTEncoder* encoder, int request, ...);
/// The count of bytes written to `out`. `synthesis` may be null.
int celt_encode(CELTEncoder* encoder, const int16_t* pcm, int16_t* synthesis, unsigned char* out,
                int capacity);
int celt_encode_float(CELTEncoder* encoder, const float* pcm, float* synthesis, unsigned char* out,
                      int capacity);
CELTDecoder* celt_decoder_create(const CELTMode* mode, int channels, int* error);
void celt_decoder_destroy(CELTDecoder* decoder);
int celt_decode(CELTDecoder* decoder, const unsigned char* packet, int size, int16_t* pcm);
const char* celt_strerror(int error);
}
