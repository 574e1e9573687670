import { isPlainRecord } from '#shared/json.ts';

const capacityKeys = ['maxProcesses', 'maxCells', 'maxExecutionUnits'] as const;

/** How much may run at a time. An absent limit means no limit. */
export type WorkerCapacityLimits = Readonly<Partial<Record<(typeof capacityKeys)[number], number>>>;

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
