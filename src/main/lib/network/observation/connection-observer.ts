import { AsyncLocalStorage } from 'node:async_hooks';
import { randomUUID } from 'node:crypto';
import type { buildConnector } from 'undici';
import { errorCode } from '#shared/errors.ts';

export interface ConnectionObservation {
  /** Names the resolver that supplied the address. */
  source: string;
  emit: (connection: Readonly<Record<string, unknown>>) => void;
}

const currentObservation = new AsyncLocalStorage<ConnectionObservation>();

/** Runs `work` and reports the connections that it opens. Reused connections are not reported. */
export function runInConnectionObservation<Result>(
  observation: ConnectionObservation,
  work: () => Result,
): Result {
  return currentObservation.run(observation, work);
}

export function observeConnector(connect: buildConnector.connector): buildConnector.connector {
  return (target, done) => {
    const observation = currentObservation.getStore();
    if (!observation) return connect(target, done);
    const startedAt = performance.now();
    return connect(target, (...result) => {
      const [error] = result;
      observation.emit({
        statistics_version: 2,
        statistic_unit: 'logical_connection',
        connection_id: randomUUID(),
        source: observation.source,
        protocol: target.protocol,
        duration_ms: Math.round(performance.now() - startedAt),
        outcome: error ? 'failure' : 'success',
        error_code: errorCode(error),
        fallback_attempted: false,
      });
      done(...result);
    });
  };
}
