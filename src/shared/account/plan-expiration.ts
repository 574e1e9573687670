export interface PlanExpirationInfo {
  /** Milliseconds since the epoch. */
  expiresAt: number;
  expiresAtIso: string;
  remainingMs: number;
  /** Whole days, rounded up. */
  remainingDays: number;
  isExpired: boolean;
}

type PlanTime = string | number | null | undefined;

const dayMs = 86_400_000;
/** The account service gives a plan without end a date beyond this year. */
const sentinelYear = 9000;
/** Smaller numbers are seconds. As milliseconds they would lie before September 2001. */
const smallestMilliseconds = 1e12;

/** Reads a date text, or seconds or milliseconds since the epoch. Returns null for no time and for "never". */
export function readPlanTime(value: PlanTime): Date | null {
  if (!value) return null;
  const time = typeof value === 'string' && /^\d+$/.test(value) ? Number(value) : value;
  const isSeconds = typeof time === 'number' && time < smallestMilliseconds;
  const date = new Date(isSeconds ? time * 1000 : time);
  return date.getUTCFullYear() <= sentinelYear ? date : null;
}

/** Returns how long a plan still runs, or null if it has no end. */
export function buildPlanExpirationInfo(
  expiresAt: PlanTime,
  now = Date.now(),
): PlanExpirationInfo | null {
  const date = readPlanTime(expiresAt);
  if (!date) return null;
  const remainingMs = Math.max(0, date.getTime() - now);
  return {
    expiresAt: date.getTime(),
    expiresAtIso: date.toISOString(),
    remainingMs,
    remainingDays: Math.ceil(remainingMs / dayMs),
    isExpired: remainingMs === 0,
  };
}
