import { AsyncLocalStorage } from 'node:async_hooks';
import { randomUUID } from 'node:crypto';
import { errorMonitor, type EventEmitter } from 'node:events';
import type { buildConnector } from 'undici';
import { errorCode } from '#shared/errors.ts';

export interface ConnectionObservation {
  /** Names the resolver that supplied the address. */
  source: string;
  emit: (connection: Readonly<Record<string, unknown>>) => void;
  /** Called when a connection attempt starts. The returned function is called when it ends. */
  onAttempt?: () => () => void;
}

const currentObservation = new AsyncLocalStorage<ConnectionObservation>();
/** Maps the errors of observed connections to the ids in their events. */
const failedConnections = new WeakMap<Error, string>();

/** Runs `work` and reports the connections that it opens. Reused connections are not reported. */
export function runInConnectionObservation<Result>(
  observation: ConnectionObservation,
  work: () => Result,
): Result {
  return currentObservation.run(observation, work);
}

/** Returns the id of the observed connection whose failure caused the error, if there is one. */
export function findFailedConnectionId(error: unknown): string | undefined {
  const seen = new Set<unknown>();
  for (let cause = error; cause instanceof Error && !seen.has(cause); cause = cause.cause) {
    const id = failedConnections.get(cause);
    if (id) return id;
    seen.add(cause);
  }
  return undefined;
}

export function observeConnector(connect: buildConnector.connector): buildConnector.connector {
  return (target, done) => {
    const observation = currentObservation.getStore();
    if (!observation) return connect(target, done);
    const connectionId = randomUUID();
    const finish = beginAttempt(observation, connectionId, target.protocol);
    const registerFailure = (error: Error): void => void failedConnections.set(error, connectionId);
    try {
      return connect(target, (...result) => {
        const [error, socket] = result;
        finish(error);
        if (error) registerFailure(error);
        else (socket as EventEmitter).on(errorMonitor, registerFailure);
        done(...result);
      });
    } catch (error) {
      finish(error);
      throw error;
    }
  };
}

/** Starts timing a connection. The returned function reports it, once, and never throws. */
function beginAttempt(
  { source, emit, onAttempt }: ConnectionObservation,
  connectionId: string,
  protocol: string,
): (error: unknown) => void {
  const startedAt = performance.now();
  const endAttempt = onAttempt?.();
  let isFinished = false;
  return (error) => {
    if (isFinished) return;
    isFinished = true;
    try {
      emit({
        statistics_version: 2,
        statistic_unit: 'logical_connection',
        connection_id: connectionId,
        source,
        protocol,
        duration_ms: Math.round(performance.now() - startedAt),
        outcome: error ? 'failure' : 'success',
        error_code: errorCode(error),
        fallback_attempted: false,
      });
    } catch {
      // A lost statistic must not leave the request waiting for its connection.
    }
    endAttempt?.();
  };
}
