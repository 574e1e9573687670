import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { DeadlineError, withDeadline } from '#shared/async/deadline.ts';
import { errorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

export interface ListenerProbe {
  path: string;
  /** Set by the listener when the request reaches it. */
  received: boolean;
}

const probeTimeoutMs = 3000;

/** Returns whether loopback traffic reaches the listener. Security software sometimes intercepts or blocks it. */
export async function probeListener(
  port: number,
  probe: ListenerProbe,
  attempt: number,
  signal: AbortSignal,
  { fetch, log }: { fetch: NetworkFetch; log: CategoryLogger },
): Promise<boolean> {
  const startedAt = Date.now();
  const send = (deadline: AbortSignal): Promise<Response> =>
    fetch(`http://127.0.0.1:${port}${probe.path}`, {
      method: 'HEAD',
      redirect: 'error',
      dovriLoopbackDirect: true,
      signal: deadline,
    });
  let status: number | undefined;
  let failure: unknown;
  try {
    ({ status } = await withDeadline(probeTimeoutMs, send, { signal }));
  } catch (error) {
    failure = error;
  }
  if (signal.aborted) return false;
  const fields = { port, attempt, status, elapsedMs: Date.now() - startedAt };
  if (status !== undefined && probe.received) {
    log.info('Model proxy loopback probe succeeded', fields);
    return true;
  }
  const unanswered = failure instanceof DeadlineError ? 'timeout' : 'network';
  log.warn('Model proxy loopback probe failed', {
    ...fields,
    reason: status === undefined ? unanswered : 'listener-not-reached',
    networkErrorCode: errorCode(failure instanceof Error ? (failure.cause ?? failure) : failure),
  });
  return false;
}
