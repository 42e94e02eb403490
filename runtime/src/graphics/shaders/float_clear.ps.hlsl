// Clears a target of 32-bit floats, seen as integers, to bits that a clear colour cannot carry.
cbuffer YvClearConstants : register(b0) {
  uint2 yv_clear_value;
};

uint2 main() : SV_Target { return yv_clear_value; }
