import { backoffDelay } from '#shared/async/backoff.ts';
import type { ReachoutTimelock } from '../auth/reachout-timelock.ts';
import { readStatusCode } from '../connection/client-log.ts';
import type { PendingDelivery } from './pending-deliveries.ts';

const transientMessage =
  /[Cc]onnection Closed|connection closed|[Tt]imed [Oo]ut|rate-overlimit|[Nn]ot [Cc]onnected/;

export const SEND_RETRY_MAX_ATTEMPTS = 5;

/** Returns whether the same message can succeed a little later. */
export function isRetryableSendError(error: unknown): boolean {
  if (typeof error !== 'object' || error === null) return false;
  const message = 'message' in error ? String(error.message) : '';
  const statusCode = readStatusCode(error) ?? 0;
  return transientMessage.test(message) || statusCode === 408 || statusCode >= 500;
}

/** Returns the milliseconds to wait after the attempt, which is counted from 1. */
export function computeSendRetryDelay(attempt: number): number {
  return backoffDelay(attempt - 1, { firstMs: 1000, maxMs: 8000 });
}

export function buildError463DeliveryError(
  { repairAttempts }: Pick<PendingDelivery, 'repairAttempts'>,
  timelock?: ReachoutTimelock,
): Error {
  if (!timelock) {
    return new Error(
      `WhatsApp rejected outbound message with error 463 after ${repairAttempts} repair attempt(s)`,
    );
  }
  const { endsAtMs } = timelock;
  return new Error(
    endsAtMs === undefined
      ? 'WhatsApp companion outbound is temporarily restricted'
      : `WhatsApp companion outbound is restricted until ${new Date(endsAtMs).toISOString()}`,
  );
}
