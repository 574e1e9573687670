import type { CategoryLogger } from '#shared/logger.ts';

export const WAITING_MESSAGE = 'Standard Web connection still waiting';

type Diagnostic = (
  level: 'info' | 'warn',
  message: string,
  /** Called only for messages that are written. */
  describe: () => Record<string, unknown>,
  phase?: string,
) => void;

const windowMs = 10_000;
const limits = { progress: 64, waiting: 64, failure: 16 };

/** Writes what happens to business pages, and keeps a page that reloads itself again and again from filling the log. */
export function rateLimitStandardWebDiagnostic(
  log: Pick<CategoryLogger, 'info' | 'warn'>,
  now: () => number = Date.now,
): Diagnostic {
  let windowStart = -Infinity;
  const counts = new Map<string, number>();
  let suppressed = 0;

  return (level, message, describe, phase = 'other') => {
    try {
      const at = now();
      if (at - windowStart >= windowMs || at < windowStart) {
        windowStart = at;
        counts.clear();
      }
      const isWaiting = message === WAITING_MESSAGE;
      const kind = level === 'info' ? 'progress' : isWaiting ? 'waiting' : 'failure';
      const counter = kind === 'failure' ? `${kind}:${phase}` : kind;
      const count = (counts.get(counter) ?? 0) + 1;
      counts.set(counter, count);
      if (count > limits[kind]) {
        suppressed += 1;
        if (count === limits[kind] + 1) {
          const details = { kind, ...(kind === 'failure' && { phase }) };
          log.warn('Standard Web diagnostic rate limited', details);
        }
        return;
      }
      log[level](message, { ...describe(), ...(suppressed > 0 && { suppressedLogs: suppressed }) });
      suppressed = 0;
    } catch {
      // A page must not fail because of what is written about it.
    }
  };
}
