#ifndef BIT_FIELDS_HLSLI
#define BIT_FIELDS_HLSLI

uint Field(uint word, uint first, uint count) { return (word >> first) & ((1u << count) - 1); }

// The bits of `low` change places with those `distance` above them.
uint4 ExchangeFields(uint4 words, uint low, uint distance) {
  return (words & ~(low | (low << distance))) | ((words & low) << distance) |
         ((words >> distance) & low);
}

#endif
