import { errorCode, errorName } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { DesktopSessionSdkError } from '../session-sdk/errors.ts';

const budgetMs = 1500;
const staleGraceMs = 5 * 60_000;
const codePattern = /^[A-Z][\dA-Z_]*$/;

/** Which tasks the session service knew at a time. */
export interface ClassificationSnapshot {
  /** Whose tasks were asked for. */
  key: string;
  at: number;
  sessionIds: ReadonlySet<string>;
}

interface ClassificationRequest {
  read: (budgetMs: number) => Promise<ReadonlySet<string>>;
  key: string;
  /** Keeps the last answer between the calls. */
  holder: { snapshot?: ClassificationSnapshot | undefined };
  now?: () => number;
  log: Pick<CategoryLogger, 'warn'>;
}

/**
 * Returns which tasks run in the cloud. While the service does not answer, a recent answer is used again. Throws if the
 * account has changed.
 */
export async function readCloudClassification({
  read,
  key,
  holder,
  now = Date.now,
  log,
}: ClassificationRequest): Promise<{ ids: ReadonlySet<string>; fresh: boolean }> {
  try {
    const sessionIds = await read(budgetMs);
    holder.snapshot = { key, at: now(), sessionIds };
    return { ids: sessionIds, fresh: true };
  } catch (error) {
    const message = error instanceof Error ? error.message : '';
    const reason = codePattern.test(message) ? message : 'UNKNOWN';
    if (reason === 'IDENTITY_CHANGED') {
      holder.snapshot = undefined;
      throw new DesktopSessionSdkError(
        'UNAVAILABLE',
        'RUNTIME_NOT_READY',
        'session classification identity changed',
        { reason },
      );
    }
    const { snapshot } = holder;
    const age = snapshot ? now() - snapshot.at : null;
    const isUsable = snapshot?.key === key && age! <= staleGraceMs;
    log.warn('Remote session classification degraded to local execution markers', {
      reason,
      errorName: errorName(error),
      errorCode: errorCode(error),
      causeCode: error instanceof Error ? errorCode(error.cause) : undefined,
      budgetMs,
      staleSnapshotReused: isUsable,
      staleSnapshotAgeMs: age,
    });
    return { ids: isUsable ? snapshot.sessionIds : new Set(), fresh: false };
  }
}
