/*
 * Gives each test its own guest memory: the constructor initializes it, and SetUp reports a failed
 * initialization, because a fatal assertion cannot be used in a constructor.
 */
#pragma once

#include <gtest/gtest.h>

#include "zub/memory/memory.h"

struct GuestMemoryTest : testing::Test {
  GuestMemoryTest() { initialized = memory.Initialize(); }
  void SetUp() override { ASSERT_TRUE(initialized); }

  zub::memory::BaseHeap& HeapAt(uint32_t address) { return *memory.HeapForAddress(address); }

  zub::memory::HeapRegionInfo RegionAt(uint32_t address) {
    zub::memory::HeapRegionInfo info = {};
    HeapAt(address).QueryRegionInfo(address, &info);
    return info;
  }

  zub::memory::Memory memory;
  bool initialized;
};
