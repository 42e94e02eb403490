#version 460
// Expands pairs of texels that share their red and blue: a thread for each pair.
#extension GL_EXT_buffer_reference : require

layout(local_size_x = 64) in;

layout(buffer_reference, buffer_reference_align = 4) buffer Words { uint at[]; };

layout(push_constant) uniform Expansion {
  Words source;
  Words destination;  // without gaps
  uint row_pitch;     // of the source, in pairs
  uint slice_pitch;
  uint columns;
  uint green_is_first;
};

void main() {
  const uvec3 place = gl_GlobalInvocationID;
  if (place.x >= columns) return;
  uint pair = source.at[place.z * slice_pitch + place.y * row_pitch + place.x];
  if (green_is_first != 0) pair = (pair & 0x00FF00FFu) << 8 | pair >> 8 & 0x00FF00FFu;
  const uint shared_part = pair & 0x00FF00FFu | 0xFF000000u;
  const uint first = 2 * ((place.z * gl_NumWorkGroups.y + place.y) * columns + place.x);
  destination.at[first] = shared_part | pair & 0xFF00u;
  destination.at[first + 1] = shared_part | pair >> 16 & 0xFF00u;
}
