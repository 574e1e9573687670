import { applyTlsStrictVerification } from './tls-trust.ts';

// This is an entry point: each worker thread has its own environment and trust set, and loads it first.
applyTlsStrictVerification();
