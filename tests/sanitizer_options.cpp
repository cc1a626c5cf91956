// Read by the address sanitizer when a test starts: an allocation that fails answers null, as it does without
// the sanitizer, so that tests can tell what follows from it.
extern "C" __attribute__((visibility("default"))) const char* __asan_default_options()
{
    return "allocator_may_return_null=1";
}
