const mebibyte = 1024 * 1024;
const hourMs = 60 * 60 * 1000;

/** The rules for repeated deliveries that hold where the policy sets none. */
export const AGENT_TRACE_RETRY_DEFAULTS = {
  maxAttempts: 3,
  maxElapsedMs: 24 * hourMs,
  initialDelayMs: 1000,
  maxDelayMs: 300_000,
  failureThreshold: 3,
  cooldownMs: 60_000,
};

/** The journal's limits that hold where the policy sets none. */
export const AGENT_TRACE_JOURNAL_DEFAULTS = {
  maxBytes: 64 * mebibyte,
  exceptionReserveBytes: 8 * mebibyte,
  maxTurnBytes: 16 * mebibyte,
  maxRecords: 2048,
  retentionMs: 3 * 24 * hourMs,
  acceptedRetentionMs: 2 * hourMs,
  reclaimThresholdRatio: 0.8,
  indexLogMaxBytes: 512 * 1024,
};
