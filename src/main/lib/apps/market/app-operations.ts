import { randomUUID } from 'node:crypto';
import type { AppOperation, AppOperationType } from '#shared/apps/installed-apps.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { AppsError, publicOperationError } from './public-error.ts';

const maxOperations = 100;

interface Operation {
  readonly identityKey: string | null;
  started: boolean;
  snapshot: AppOperation;
}

interface Deps {
  /** Throws if the identity may not use applications. The returned check throws once that has changed. */
  assertAdmitted: () => () => void;
  readIdentityKey: () => string | null;
  now: () => number;
  onChanged: () => void;
  log: Pick<CategoryLogger, 'warn'>;
}

export interface OperationResult {
  readonly warnings?: readonly string[];
}

/** Runs what the user does with applications, one operation at a time for each of them. Pages ask for the outcome. */
export class AppOperations {
  readonly #deps: Deps;
  readonly #operations = new Map<string, Operation>();
  /** The operation that holds each application of an identity. */
  readonly #busy = new Map<string, string>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  startOperation(
    appId: string,
    type: AppOperationType,
    run: () => Promise<OperationResult>,
  ): { operationId: string } {
    const assertStillAdmitted = this.#deps.assertAdmitted();
    const identityKey = this.#deps.readIdentityKey();
    const holder = holderOf(identityKey, appId);
    if (this.#busy.has(holder)) throw new AppsError('app-busy');
    const operationId = randomUUID();
    const createdAt = this.#stamp();
    const operation: Operation = {
      identityKey,
      started: false,
      snapshot: {
        operationId,
        appId,
        type,
        state: 'queued',
        createdAt,
        updatedAt: createdAt,
        warnings: [],
      },
    };
    this.#busy.set(holder, operationId);
    this.#operations.set(operationId, operation);
    this.trimOperations();
    this.#deps.onChanged();
    queueMicrotask(() => void this.#run(operation, assertStillAdmitted, run));
    return { operationId };
  }

  async #run(
    operation: Operation,
    assertStillAdmitted: () => void,
    run: () => Promise<OperationResult>,
  ): Promise<void> {
    if (operation.snapshot.state !== 'queued') return;
    operation.started = true;
    this.#publish(operation, { state: 'running' });
    try {
      assertStillAdmitted();
      const { warnings = [] } = await run();
      this.#release(operation);
      this.#publish(operation, { state: 'succeeded', warnings: [...warnings] });
    } catch (error) {
      const { appId, type } = operation.snapshot;
      // Pages get only a public code.
      this.#deps.log.warn('Failed to change an application', { appId, type, error });
      this.#release(operation);
      this.#publish(operation, { state: 'failed', error: publicOperationError(error) });
    }
  }

  /** Returns undefined for an unknown operation and for one of another identity. */
  getOperation(operationId: string): AppOperation | undefined {
    return this.#findOwn(operationId)?.snapshot;
  }

  /** Cancels an operation that has not begun. */
  cancelOperation(operationId: string): 'accepted' | 'too-late' | 'finished' {
    const operation = this.#findOwn(operationId);
    if (!operation || isFinished(operation)) return 'finished';
    if (operation.started) return 'too-late';
    this.#publish(operation, { state: 'cancelled' });
    this.#release(operation);
    return 'accepted';
  }

  /** Forgets the oldest finished operations. */
  trimOperations(): void {
    const excess = this.#operations.size - maxOperations;
    if (excess <= 0) return;
    const finished = [...this.#operations.values()]
      .filter(isFinished)
      .toSorted((a, b) => (a.snapshot.updatedAt < b.snapshot.updatedAt ? -1 : 1));
    for (const { snapshot } of finished.slice(0, excess)) {
      this.#operations.delete(snapshot.operationId);
    }
  }

  #findOwn(operationId: string): Operation | undefined {
    const operation = this.#operations.get(operationId);
    return operation?.identityKey === this.#deps.readIdentityKey() ? operation : undefined;
  }

  #release({ identityKey, snapshot: { appId, operationId } }: Operation): void {
    const holder = holderOf(identityKey, appId);
    if (this.#busy.get(holder) === operationId) this.#busy.delete(holder);
  }

  #publish(operation: Operation, change: Partial<AppOperation>): void {
    operation.snapshot = { ...operation.snapshot, ...change, updatedAt: this.#stamp() };
    this.#deps.onChanged();
  }

  #stamp(): string {
    return new Date(this.#deps.now()).toISOString();
  }
}

function holderOf(identityKey: string | null, appId: string): string {
  return JSON.stringify([identityKey, appId]);
}

function isFinished({ snapshot: { state } }: Operation): boolean {
  return state !== 'queued' && state !== 'running';
}
