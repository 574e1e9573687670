import { longestTimerMs } from '#shared/async/deadline.ts';
import { isPlainRecord } from '#shared/json.ts';

const capacityKeys = ['maxProcesses', 'maxCells', 'maxExecutionUnits'] as const;

/** How much may run at a time. An absent limit means no limit. */
export type WorkerCapacityLimits = Readonly<Partial<Record<(typeof capacityKeys)[number], number>>>;

/** How many worker processes stay for the next application, and how long. */
export interface WorkerIdlePoolPolicy {
  readonly maxIdleProcesses: number;
  readonly idleTimeoutMs: number;
}

export interface WorkerCapacitySnapshot {
  readonly limits: WorkerCapacityLimits;
  readonly processes: readonly {
    readonly location: Readonly<Record<string, unknown>>;
    readonly workerIds: readonly string[];
    readonly runtimeIds: readonly string[];
    readonly cells: readonly unknown[];
  }[];
}

export function parseWorkerCapacityLimits(value: unknown): WorkerCapacityLimits {
  if (value === undefined) return Object.freeze({});
  if (!isPlainRecord(value)) {
    throw new TypeError('Worker process capacity limits must be an object');
  }
  const unknownKey = Object.keys(value).find((key) => !capacityKeys.some((known) => known === key));
  if (unknownKey !== undefined) {
    throw new TypeError(`Unknown worker capacity limit: ${unknownKey}`);
  }
  const limits: Partial<Record<(typeof capacityKeys)[number], number>> = {};
  for (const key of capacityKeys) {
    const limit = value[key];
    if (limit === undefined) continue;
    if (!Number.isSafeInteger(limit) || Number(limit) <= 0) {
      throw new TypeError(`Worker capacity ${key} must be a positive safe integer`);
    }
    limits[key] = Number(limit);
  }
  return Object.freeze(limits);
}

const defaultIdlePool: WorkerIdlePoolPolicy = { maxIdleProcesses: 0, idleTimeoutMs: 30_000 };

export function parseWorkerIdlePoolPolicy(value: unknown): WorkerIdlePoolPolicy {
  if (value === undefined) return Object.freeze({ ...defaultIdlePool });
  if (!isPlainRecord(value)) throw new TypeError('Worker idle pool policy must be an object');
  if (Object.keys(value).some((key) => !Object.hasOwn(defaultIdlePool, key))) {
    throw new TypeError('Unknown worker idle pool option');
  }
  const [maxIdleProcesses, idleTimeoutMs] = [value.maxIdleProcesses, value.idleTimeoutMs].map(
    (number) => (Number.isSafeInteger(number) ? Number(number) : -1),
  ) as [number, number];
  if (maxIdleProcesses < 0 || idleTimeoutMs < 1 || idleTimeoutMs > longestTimerMs) {
    throw new TypeError(
      'Worker idle pool requires a non-negative count and a positive bounded timeout',
    );
  }
  return Object.freeze({ maxIdleProcesses, idleTimeoutMs });
}
