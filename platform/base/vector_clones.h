#pragma once

// Marks a function whose loops are worth further forms for newer processors. The loader picks the form, and all
// give the same results bit for bit. The thread sanitizer isn't ready yet when the loader asks.
#if defined(__x86_64__) && !defined(__SANITIZE_THREAD__)
#define QV_VECTOR_CLONES [[gnu::target_clones("arch=x86-64-v4", "avx2", "default")]]
#else
#define QV_VECTOR_CLONES
#endif
