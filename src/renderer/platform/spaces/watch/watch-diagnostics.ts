import type { WatchDiagnostic } from '#shared/spaces/watch-diagnostic.ts';
import { errorCode } from '#shared/errors.ts';
import { readDiagnostic, readGuardReason } from './collaboration-client-error.ts';
import type { Watch } from './watch.ts';

export type DiagnosticFields = WatchDiagnostic['fields'];
export type WatchKind = NonNullable<DiagnosticFields['kind']>;

interface WatchRecord {
  watchHash: string;
  registered: boolean;
  /** The context whose data the watch has last shown. */
  appliedContext: string | undefined;
}

interface ActiveRead {
  fields: DiagnosticFields;
  isCurrent: () => boolean;
}

interface ReadDescription {
  contextId: string;
  groupGeneration: number;
  groupHash: string;
  isCurrent: () => boolean;
}

const failureStages: Partial<Record<string, DiagnosticFields['failureStage']>> = {
  read: 'transport',
  validate: 'decode',
  apply: 'handler',
};

/** Returns the facts of a failure that a diagnostic names. */
export function describeFailure(failure: unknown): DiagnosticFields {
  const guardReason = readGuardReason(failure);
  return {
    ...readDiagnostic(failure),
    code: errorCode(failure) ?? 'REQUEST_FAILED',
    ...(guardReason !== undefined && { guardReason }),
  };
}

/** Reports how the watches are read. Failures of the reports reach nobody. */
export class WatchDiagnostics {
  readonly #report: ((event: WatchDiagnostic) => void) | undefined;
  readonly #watchDiagnostics = new Map<Watch, WatchRecord>();
  readonly #activeReads = new Map<Watch, ActiveRead>();
  /** The stages in which errors have occurred. */
  readonly #stages = new WeakMap<object, string>();
  #isDisposed = false;

  constructor(report: ((event: WatchDiagnostic) => void) | undefined) {
    this.#report = report;
  }

  emitDiagnostic(contextId: string, event: string, fields: DiagnosticFields): void {
    if (this.#isDisposed) return;
    try {
      this.#report?.({ contextId, event: `client.watch.${event}`, fields });
    } catch {
      // What a view shows does not depend on its diagnostics.
    }
  }

  /** Notes that a watch is being read. */
  beginWatchRead(watch: Watch, description: ReadDescription): DiagnosticFields {
    const { contextId, groupGeneration, groupHash, isCurrent } = description;
    const record = this.#watchDiagnostics.get(watch) ?? {
      watchHash: crypto.randomUUID(),
      registered: false,
      appliedContext: undefined,
    };
    this.#watchDiagnostics.set(watch, record);
    const isLoaded = record.appliedContext === contextId;
    const fields: DiagnosticFields = {
      kind: watch.kind,
      watchHash: record.watchHash,
      groupHash,
      groupGeneration,
      readAttemptHash: crypto.randomUUID(),
      watchState: isLoaded ? 'loaded' : 'first_read',
      ...(watch.reconcileRequired && { reconcileRequired: watch.reconcileRequired(contextId) }),
    };
    this.#activeReads.set(watch, { fields, isCurrent });
    const common = { ...fields, durationMs: 0 };
    if (!record.registered) {
      record.registered = true;
      const outcome = 'completed';
      this.emitDiagnostic(contextId, 'registered', {
        ...common,
        stage: 'register',
        outcome,
        failureStage: 'handler',
      });
    }
    if (!isLoaded)
      this.emitDiagnostic(contextId, 'read.started', {
        ...common,
        stage: 'read',
        outcome: 'unknown',
        failureStage: 'transport',
      });
    return fields;
  }

  /** Notes that the watch shows data of the context. */
  noteApplied(watch: Watch, contextId: string): void {
    const record = this.#watchDiagnostics.get(watch);
    if (record) record.appliedContext = contextId;
  }

  observeWatch(
    contextId: string,
    stage: string,
    kind: WatchKind,
    startedAt: number,
    error?: unknown,
    fields: DiagnosticFields = {},
    failed = error !== undefined,
  ): void {
    this.emitDiagnostic(contextId, `${stage}.${failed ? 'failed' : 'completed'}`, {
      ...fields,
      kind,
      stage,
      durationMs: Math.max(0, Math.floor(performance.now() - startedAt)),
      outcome: failed ? 'failed' : 'completed',
      failureStage: failureStages[stage] ?? 'receipt',
      ...(failed && describeFailure(error)),
    });
  }

  /** Runs one step of an attention read. */
  async observeAttentionStage<Result>(
    watch: Watch,
    contextId: string,
    stage: string,
    step: () => Promise<Result>,
  ): Promise<Result> {
    const read = this.#activeReads.get(watch);
    const startedAt = performance.now();
    const emit = (state: string, outcome: DiagnosticFields['outcome'], error?: unknown): void => {
      if (!read?.isCurrent()) return;
      this.emitDiagnostic(contextId, `${stage}.${state}`, {
        ...read.fields,
        stage,
        durationMs: Math.max(0, Math.floor(performance.now() - startedAt)),
        outcome,
        failureStage: 'transport',
        ...(error !== undefined && describeFailure(error)),
      });
    };
    const isFirst = read?.fields.watchState === 'first_read';
    if (isFirst) emit('started', 'unknown');
    try {
      const result = await step();
      if (isFirst) emit('completed', 'completed');
      return result;
    } catch (error) {
      if (typeof error === 'object' && error !== null) this.#stages.set(error, stage);
      emit('failed', 'failed', error);
      throw error;
    }
  }

  /** Returns the stage in which the error has occurred, if it is known. */
  stageOf(error: unknown): string | undefined {
    return typeof error === 'object' && error !== null ? this.#stages.get(error) : undefined;
  }

  forget(watch: Watch): void {
    this.#watchDiagnostics.delete(watch);
    this.#activeReads.delete(watch);
  }

  dispose(): void {
    this.#isDisposed = true;
  }
}
