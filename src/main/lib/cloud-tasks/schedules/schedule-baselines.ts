import { randomUUID } from 'node:crypto';
import { toExactJson } from '#shared/cloud-schedules/exact-json.ts';
import { type CloudScope, sameCloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import { SchedulerError } from './scheduler-error.ts';

const maxBaselines = 100;
const maxBaselineBytes = 20 * 1024 * 1024;
const baselineMs = 5 * 60_000;

interface SchedulerBaseline {
  owner: string;
  scope: CloudScope;
  taskId: string;
  raw: Record<string, unknown>;
  bytes: number;
  expires: number;
}

/** Remembers the schedules that windows edit, as they were when they were read. */
export class ScheduleBaselines {
  readonly #baselines = new Map<string, SchedulerBaseline>();
  readonly #now: () => number;

  constructor(now: () => number) {
    this.#now = now;
  }

  /** Returns the id of the baseline. A retained one stays until the window reads the task again or is closed. */
  add(
    { owner, scope, taskId, raw }: Omit<SchedulerBaseline, 'bytes' | 'expires'>,
    isRetained: boolean,
  ): string {
    // An editor that was closed does not say so.
    if (isRetained) this.#dropRetained(owner, taskId);
    const bytes = Buffer.byteLength(toExactJson(raw));
    const held = Array.from(this.#baselines.values(), (baseline) => baseline.bytes);
    const total = held.reduce((sum, size) => sum + size, bytes);
    if (held.length >= maxBaselines || total > maxBaselineBytes)
      throw new SchedulerError('CAPACITY_EXCEEDED');
    const id = randomUUID();
    const expires = isRetained ? Infinity : this.#now() + baselineMs;
    this.#baselines.set(id, { owner, scope, taskId, raw, bytes, expires });
    return id;
  }

  require(
    window: string,
    scope: CloudScope,
    taskId: string,
    baselineId: string,
  ): SchedulerBaseline {
    const baseline = this.#baselines.get(baselineId);
    const isOwn =
      baseline?.owner === window &&
      baseline.taskId === taskId &&
      baseline.expires > this.#now() &&
      sameCloudScope(baseline.scope, scope);
    if (!isOwn) throw new SchedulerError('CONFLICT');
    return baseline;
  }

  /** Drops what belongs to another scope or is too old. */
  prune(scope: CloudScope): void {
    const now = this.#now();
    for (const [id, baseline] of this.#baselines)
      if (baseline.expires <= now || !sameCloudScope(baseline.scope, scope))
        this.#baselines.delete(id);
  }

  closeWindow(window: string): void {
    for (const [id, { owner }] of this.#baselines) if (owner === window) this.#baselines.delete(id);
  }

  #dropRetained(window: string, taskId: string): void {
    for (const [id, { owner, expires, taskId: known }] of this.#baselines)
      if (owner === window && known === taskId && expires === Infinity) this.#baselines.delete(id);
  }
}
