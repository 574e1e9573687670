import type { CategoryLogger } from '#shared/logger.ts';

const DOWNLINK_BUDGET_MS = 8000;

/** Handles a message of the device gateway, and warns if that takes long. */
export async function handleDownlink<Result>(
  method: string,
  { mid }: { mid: string },
  dispatch: () => Promise<Result>,
  log: CategoryLogger,
  budgetMs = DOWNLINK_BUDGET_MS,
): Promise<Result> {
  const startedAt = performance.now();
  const describe = () => ({ method, mid, elapsedMs: Math.round(performance.now() - startedAt) });
  log.info('Downlink received', { method, mid });
  const timer = setTimeout(
    () => log.warn('Downlink handler still pending past budget', describe()),
    budgetMs,
  );
  try {
    return await dispatch();
  } finally {
    clearTimeout(timer);
    log.info('Downlink settled', describe());
  }
}
