import { randomUUID } from 'node:crypto';
import type { SchedulerOperationView } from '#shared/cloud-schedules/records.ts';
import { type CloudScope, sameCloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import { SchedulerError } from './scheduler-error.ts';

const maxOperations = 500;
const lifetimeMs = 10 * 60_000;
/** A request that was not answered may still take effect for this long. */
const lockMs = 30_000;

export interface SchedulerOperation extends SchedulerOperationView {
  scope: CloudScope;
  owner: string;
  created: number;
  /** Whether the request has left this computer. */
  sent: boolean;
  /** The window closed while the outcome was open, so every window of the scope may see it. */
  detached: boolean;
  abort: AbortController;
  releaseAttachments?: () => void;
}

/** Remembers what became of each change, also after its window has closed. */
export class SchedulerOperations {
  readonly #now: () => number;
  readonly #operations = new Map<string, SchedulerOperation>();
  readonly #locks = new Map<string, { operationId: string; until: number }>();

  constructor(now: () => number) {
    this.#now = now;
  }

  add(
    owner: string,
    scope: CloudScope,
    { kind, taskId }: Pick<SchedulerOperation, 'kind' | 'taskId'>,
  ): SchedulerOperation {
    if (this.#operations.size >= maxOperations) throw new SchedulerError('CAPACITY_EXCEEDED');
    const isBusy = this.#all().some(
      (other) => other.kind === 'create' && other.detached && isOpen(other),
    );
    if (kind === 'create' && isBusy) throw new SchedulerError('TASK_BUSY');
    const operation: SchedulerOperation = {
      operationId: randomUUID(),
      kind,
      taskId,
      scope,
      owner,
      state: 'prepared',
      created: this.#now(),
      sent: false,
      detached: false,
      abort: new AbortController(),
    };
    this.#operations.set(operation.operationId, operation);
    return operation;
  }

  /** Throws `OPERATION_EXPIRED` unless the window may see the operation. */
  require(owner: string, scope: CloudScope, operationId: string): SchedulerOperation {
    const operation = this.#operations.get(operationId);
    if (!operation || !isVisible(operation, owner, scope))
      throw new SchedulerError('OPERATION_EXPIRED');
    return operation;
  }

  list(owner: string, scope: CloudScope): SchedulerOperation[] {
    return this.#all().filter((operation) => isVisible(operation, owner, scope));
  }

  remove(operation: SchedulerOperation): void {
    operation.abort.abort();
    operation.releaseAttachments?.();
    this.#operations.delete(operation.operationId);
    this.unlock(operation);
  }

  /** Throws `TASK_BUSY` while another change of the same task is going on. */
  lock(operation: SchedulerOperation): void {
    const key = lockKeyOf(operation);
    const held = this.#locks.get(key);
    if (held && held.operationId !== operation.operationId && held.until > this.#now())
      throw new SchedulerError('TASK_BUSY');
    this.#locks.set(key, { operationId: operation.operationId, until: this.#now() + lockMs });
  }

  unlock(operation: SchedulerOperation): void {
    if (this.#holdsLock(operation)) this.#locks.delete(lockKeyOf(operation));
  }

  closeWindow(owner: string): void {
    for (const operation of this.#all()) {
      if (operation.owner !== owner) continue;
      operation.abort.abort();
      if (operation.sent && (isOpen(operation) || this.#holdsLock(operation)))
        operation.detached = true;
      else this.remove(operation);
    }
  }

  prune(scope: CloudScope | undefined): void {
    const now = this.#now();
    for (const operation of this.#all()) {
      const isOld = !isOpen(operation) && operation.created + lifetimeMs <= now;
      if (isOld || !sameCloudScope(operation.scope, scope)) this.remove(operation);
    }
    for (const [key, { until }] of this.#locks) if (until <= now) this.#locks.delete(key);
  }

  #all(): SchedulerOperation[] {
    return [...this.#operations.values()];
  }

  #holdsLock(operation: SchedulerOperation): boolean {
    const lock = this.#locks.get(lockKeyOf(operation));
    return lock?.operationId === operation.operationId && lock.until > this.#now();
  }
}

export function viewOf(operation: SchedulerOperation): SchedulerOperationView {
  const { operationId, kind, taskId, state, result } = operation;
  return { operationId, kind, taskId, state, result };
}

function isOpen({ state }: SchedulerOperation): boolean {
  return state === 'pending' || state === 'unknown';
}

function isVisible(operation: SchedulerOperation, owner: string, scope: CloudScope): boolean {
  const isOwn = operation.owner === owner || operation.detached;
  return isOwn && sameCloudScope(operation.scope, scope);
}

function lockKeyOf({ operationId, taskId }: SchedulerOperation): string {
  return taskId === undefined ? `create/${operationId}` : `task/${taskId}`;
}
