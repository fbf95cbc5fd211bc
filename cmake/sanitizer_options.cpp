// Options of the sanitizers, built into every program so that it behaves the
// same by hand and under ctest. The run-time libraries look the functions up by
// name; without a sanitizer nobody calls them.

#define QM_EXPORTED extern "C" __attribute__((visibility("default"), used))

QM_EXPORTED const char* __asan_default_options();
QM_EXPORTED const char* __asan_default_options() {
  // GTK parses its style sheets with strspn, and the strict check measures the whole rest of the
  // sheet at each call: a window takes seconds to start.
  return "detect_stack_use_after_return=1:strict_string_checks=1:intercept_strspn=0";
}

QM_EXPORTED const char* __ubsan_default_options();
QM_EXPORTED const char* __ubsan_default_options() { return "print_stacktrace=1"; }

QM_EXPORTED const char* __tsan_default_options();
QM_EXPORTED const char* __tsan_default_options() {
  // Libraries that are not instrumented stay in sight, since std::async starts its threads in one.
  // What they do with mutexes of their own is reported wrongly.
  return "halt_on_error=1:second_deadlock_stack=1:report_mutex_bugs=0";
}

// They order their threads by futexes and atomics of their own, which the sanitizer doesn't see.
QM_EXPORTED const char* __tsan_default_suppressions();
QM_EXPORTED const char* __tsan_default_suppressions() {
  return "race:ossl_ht_get\n"
         "race:libglib-2.0\n"
         "race:libgobject-2.0\n"
         "race:libgio-2.0\n"
         "race:libpulsecommon\n";
}

// Caches that these libraries keep until the process ends.
QM_EXPORTED const char* __lsan_default_suppressions();
QM_EXPORTED const char* __lsan_default_suppressions() {
  return "leak:libfontconfig\n"
         "leak:libglib-2.0\n"
         "leak:libgobject-2.0\n";
}

// It copies names out of X replies, which end without a NUL, with strndup. That is right, but
// strict_string_checks doesn't believe it.
QM_EXPORTED const char* __asan_default_suppressions();
QM_EXPORTED const char* __asan_default_suppressions() {
  return "interceptor_via_lib:libxkbcommon-x11\n";
}
