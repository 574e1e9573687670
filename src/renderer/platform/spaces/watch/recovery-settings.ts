export interface RecoverySettings {
  /** How many retries follow a failure before the views have to wait for the user. */
  maxAttempts: number;
  retryMinMs: number;
  retryMaxMs: number;
  /** Limits one reading. */
  requestTimeoutMs: number;
}

/** The main process is on this computer, so asking it again costs little. */
const defaults: RecoverySettings = {
  maxAttempts: 1000,
  retryMinMs: 500,
  retryMaxMs: 30_000,
  requestTimeoutMs: 30_000,
};

/** Replaces values that make no sense by the defaults. */
export function normalizeRecovery(given: Partial<RecoverySettings> = {}): RecoverySettings {
  const isUsable = (value: unknown): boolean => Number.isSafeInteger(value) && Number(value) >= 0;
  const usable = Object.entries(given).filter(([, value]) => isUsable(value));
  const settings = { ...defaults, ...Object.fromEntries(usable) };
  return { ...settings, retryMaxMs: Math.max(settings.retryMinMs, settings.retryMaxMs) };
}
