// The data of the functions in register form: where it lies in the image, and what it holds when
// the program starts.
#pragma once

#include <cstdint>

namespace sample {

// Addresses of switch targets, by operation.
inline constexpr uint32_t kOperationTable = 0x82010000;

// Virtual tables: area, scale.
inline constexpr uint32_t kCircleTable = 0x82010020;
inline constexpr uint32_t kSquareTable = 0x82010028;
// A circle's second base class: scale alone, through a thunk.
inline constexpr uint32_t kScalableCircleTable = 0x82010030;

inline constexpr uint32_t kPi = 0x82010038;  // double

// Formats of what the program prints.
inline constexpr uint32_t kStartedText = 0x82010100;   // %s: the image's name
inline constexpr uint32_t kWorkersText = 0x82010140;   // %u threads counted to %u
inline constexpr uint32_t kObjectsText = 0x82010180;   // %u kinds of objects were waited for
inline constexpr uint32_t kGreetingText = 0x820101C0;  // %s: what the greeting file holds

// An OBJECT_ATTRIBUTES, followed by its name.
inline constexpr uint32_t kGreetingFile = 0x82010280;

inline constexpr uint32_t kPause = 0x82010340;  // in 100 ns, negative: from now on

// The loader puts the addresses of the kernel's variables here.
inline constexpr uint32_t kLoadedImageNameImport = 0x82020000;
inline constexpr uint32_t kCommandLineImport = 0x82020004;

// What the workers share: a critical section, then their count.
inline constexpr uint32_t kWorkerRecord = 0x82020020;
inline constexpr uint32_t kWorkerCount = 0x82020040;

// What two threads wait for: handles of an event, a semaphore, a timer, a mutant and a thread.
inline constexpr uint32_t kObjectHandles = 0x82020060;

inline constexpr uint32_t kFileBuffer = 0x82020100;
inline constexpr uint32_t kFileBufferSize = 0x100;

// Writes the data into a copy of the image, which begins at `image`.
void WriteImageData(uint8_t* image);

}  // namespace sample
