zub_test(net ROOMS ${ZUB_RUNTIME_ROOMS} LIBRARIES network_support INCLUDES runtime/src/net)
