import { backoffDelay } from '#shared/async/backoff.ts';
import { errorCode } from '#shared/errors.ts';
import { mergeWatchInvalidation, type WatchNotice } from '#shared/spaces/watch.ts';
import {
  CollaborationClientError,
  createGuardFailure,
  isRetryable,
  toCollaborationCommandError,
} from './collaboration-client-error.ts';
import { ConversationWatch } from './conversation-watch.ts';
import type { RecoverySettings } from './recovery-settings.ts';
import type { Watch } from './watch.ts';
import {
  describeFailure,
  type DiagnosticFields,
  type WatchDiagnostics,
} from './watch-diagnostics.ts';
import type { CollaborationTransport, WatchSubscription } from './watch-transport.ts';

interface GroupClient {
  readonly transport: CollaborationTransport;
  readonly settings: RecoverySettings;
  readonly foreground: boolean;
  readonly diagnostics: WatchDiagnostics;
  watchEntries: () => Watch[];
  bounded: <Result>(
    read: (signal: AbortSignal) => Promise<Result>,
    signal: AbortSignal,
  ) => Promise<Result>;
}

interface FailedOptions {
  /** Tells the views at once. */
  report?: boolean;
  fields?: DiagnosticFields;
  /** Asks for the context before anything is read again. */
  statusFirst?: boolean;
}

/** The conversation that a command has changed. */
export interface ChangedConversation {
  contextId: string;
  conversationId: string;
  spaceId?: string;
  threadId?: string;
}

const failureStages: Partial<Record<string, DiagnosticFields['failureStage']>> = {
  ack: 'receipt',
  validate: 'decode',
  apply: 'handler',
  observer: 'handler',
};

/** Reads the watches of a client whenever the main process says that they show something old. */
export class ConversationWatchGroup {
  readonly #client: GroupClient;
  readonly #queryStatus: () => Promise<unknown>;
  readonly #groupHash = crypto.randomUUID();
  #context: { id: string; isAvailable: boolean } | undefined;
  #disposed = false;
  /** Changes with each start and each failure, so that late results are dropped. */
  #generation = 0;
  #controller = new AbortController();
  #subscription: WatchSubscription | undefined;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #attempts = 0;
  #pump: Promise<void> | undefined;
  #isDirty = false;
  #isForced = false;
  #invalidation: WatchNotice | undefined;
  /** The watches that have shown something since the last start. */
  readonly #read = new Set<Watch>();
  /** The watches that the service refuses. They wait for a change or a resumption. */
  readonly #refused = new Set<Watch>();
  /** The watches that a command has changed, with the number of their last change. */
  readonly #targets = new Map<Watch, number>();
  readonly #readingTargets = new Set<Watch>();

  constructor(client: GroupClient, queryStatus: () => Promise<unknown>) {
    this.#client = client;
    this.#queryStatus = queryStatus;
  }

  contextChanged(contextId: string): void {
    const known = this.#context;
    if (this.#disposed || (known?.isAvailable && known.id === contextId)) return;
    this.#context = { id: contextId, isAvailable: true };
    if (known?.id !== contextId) {
      if (known) {
        const failure = createGuardFailure('context_changed');
        this.observeFailure(failure, this.#generation, { stage: 'status' });
        this.#report(failure);
      }
      this.#attempts = 0;
      this.#refused.clear();
    }
    this.restart();
  }

  /** Stops reading until there is a context again. */
  contextUnavailable(failure?: CollaborationClientError): void {
    if (this.#context) this.#context.isAvailable = false;
    this.#stop();
    if (failure) this.#report(failure);
  }

  membersChanged(): void {
    const watches = this.#client.watchEntries();
    for (const known of [this.#read, this.#refused])
      for (const watch of known) if (!watches.includes(watch)) known.delete(watch);
    if (watches.length === 0) this.#stop();
    else if (this.#subscription) this.refresh(this.#generation, false);
    else if (!this.#timer) this.restart();
  }

  /** Follows the invalidations anew and reads everything. */
  restart(): void {
    this.#stop();
    const { transport, foreground } = this.#client;
    const contextId = this.#context?.isAvailable ? this.#context.id : undefined;
    const isIdle = this.#client.watchEntries().length === 0;
    if (this.#disposed || !foreground || contextId === undefined || isIdle) return;
    const generation = this.#generation;
    const fail = (error: unknown): void => this.failed(error, generation);
    try {
      const subscription = transport.onInvalidated(
        { contextId },
        {
          next: (notice) => this.#invalidate(notice, generation),
          error: fail,
          complete: () => fail(new CollaborationClientError('SUBSCRIPTION_CLOSED')),
        },
      );
      if (!this.#isCurrent(generation)) return subscription.unsubscribe();
      this.#subscription = subscription;
    } catch (error) {
      return fail(error);
    }
    this.refresh(generation, true);
  }

  /** Reads again what is marked as old, or everything. */
  refresh(generation: number, isForced: boolean): void {
    this.#isDirty = true;
    this.#isForced ||= isForced;
    if (!this.#isCurrent(generation)) return;
    this.#startPendingReads(generation);
    if (this.#pump) return;
    clearTimeout(this.#timer);
    this.#timer = undefined;
    const pump = this.#runPump(generation).finally(() => {
      if (this.#pump !== pump) return;
      this.#pump = undefined;
      if (this.#isCurrent(generation) && this.#isDirty) this.refresh(generation, false);
    });
    this.#pump = pump;
  }

  /** Reads the views of a conversation that a command has changed, without waiting for the notice. */
  refreshConversation(input: ChangedConversation, allThreads: boolean): void {
    const isActive = this.#client.foreground && this.#subscription !== undefined;
    if (!isActive || input.contextId !== this.#context?.id) return;
    const targets = this.#client.watchEntries().filter((watch) => {
      if (!(watch instanceof ConversationWatch)) return false;
      const { conversationId, spaceId } = watch.options;
      const isSameSpace = !input.spaceId || !spaceId || spaceId === input.spaceId;
      const isShown = allThreads || !watch.threadId || watch.threadId === input.threadId;
      return conversationId === input.conversationId && isSameSpace && isShown;
    });
    for (const watch of targets) this.#targets.set(watch, (this.#targets.get(watch) ?? 0) + 1);
    if (targets.length > 0) this.#startPendingReads(this.#generation);
  }

  /** Gives up the generation, and begins another one after a while if that can help. */
  failed(failure: unknown, generation: number, options: FailedOptions = {}): void {
    if (!this.#isCurrent(generation)) return;
    const { report = true, fields } = options;
    const { statusFirst = errorCode(failure) === 'STALE_CONTEXT' } = options;
    const { settings, foreground } = this.#client;
    this.observeFailure(failure, generation, fields);
    const isExhausted = this.#attempts >= settings.maxAttempts;
    if (report || isExhausted) this.#report(toCollaborationCommandError(failure));
    if (!this.#isCurrent(generation)) return;
    this.#stop();
    if (!isRetryable(failure) || !foreground || isExhausted || this.#locallyBlocked()) return;
    const { retryMinMs: firstMs, retryMaxMs: maxMs } = settings;
    const own = this.#generation;
    const restart = (): void => {
      if (this.#isCurrent(own)) this.restart();
    };
    this.#timer = setTimeout(
      () => {
        this.#timer = undefined;
        if (!this.#isCurrent(own)) return;
        if (!statusFirst) return restart();
        this.#queryStatus().then(restart, (error: unknown) =>
          this.failed(error, own, { fields: { stage: 'status' }, statusFirst: true }),
        );
      },
      backoffDelay(this.#attempts++, { firstMs, maxMs }),
    );
  }

  observeFailure(failure: unknown, groupGeneration: number, fields: DiagnosticFields = {}): void {
    if (!this.#context) return;
    const stage = fields.stage ?? this.#client.diagnostics.stageOf(failure);
    this.#client.diagnostics.emitDiagnostic(this.#context.id, 'group.failed', {
      kind: 'other',
      ...fields,
      ...(stage !== undefined && { stage }),
      groupHash: this.#groupHash,
      groupGeneration,
      durationMs: 0,
      outcome: 'failed',
      failureStage: failureStages[stage ?? ''] ?? 'transport',
      ...describeFailure(failure),
    });
  }

  /** Reads everything again, also what the service has refused. */
  resume(): void {
    this.#refused.clear();
    this.#attempts = 0;
    this.restart();
  }

  dispose(): void {
    this.#disposed = true;
    this.#stop();
  }

  #isCurrent(generation: number): boolean {
    return !this.#disposed && generation === this.#generation;
  }

  #locallyBlocked(): boolean {
    return this.#client.watchEntries().every((watch) => this.#refused.has(watch));
  }

  #stop(): void {
    this.#generation += 1;
    this.#controller.abort();
    this.#controller = new AbortController();
    this.#subscription?.unsubscribe();
    this.#subscription = undefined;
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#pump = undefined;
    this.#read.clear();
    this.#readingTargets.clear();
    this.#targets.clear();
    this.#invalidation = undefined;
  }

  #invalidate(notice: WatchNotice, generation: number): void {
    if (!this.#isCurrent(generation)) return;
    this.#invalidation = mergeWatchInvalidation(this.#invalidation, notice);
    this.refresh(generation, false);
  }

  async #runPump(generation: number): Promise<void> {
    const [isForced, invalidation] = [this.#isForced, this.#invalidation];
    this.#isDirty = false;
    this.#isForced = false;
    this.#invalidation = undefined;
    const old = this.#client.watchEntries().filter((watch) => {
      const isInvalid = invalidation !== undefined && watch.invalidatedBy(invalidation);
      if (isInvalid) this.#refused.delete(watch);
      if (this.#refused.has(watch)) return false;
      return isForced || isInvalid || !this.#read.has(watch);
    });
    const results = await Promise.all(old.map((watch) => this.#readWatch(watch, generation)));
    if (this.#isCurrent(generation) && results.every(Boolean)) this.#attempts = 0;
  }

  /** Reads the watches that commands have changed. One that changes meanwhile is read once more. */
  #startPendingReads(generation: number): void {
    for (const [watch, version] of this.#targets) {
      if (this.#readingTargets.has(watch)) continue;
      this.#readingTargets.add(watch);
      void this.#readWatch(watch, generation).then(() => {
        if (!this.#isCurrent(generation)) return;
        this.#readingTargets.delete(watch);
        if (this.#targets.get(watch) === version) this.#targets.delete(watch);
        else this.#startPendingReads(generation);
      });
    }
  }

  /** Returns whether the watch shows the current state. */
  async #readWatch(watch: Watch, groupGeneration: number): Promise<boolean> {
    const { diagnostics } = this.#client;
    const { signal } = this.#controller;
    const { id: contextId } = this.#context!;
    const isCurrent = (): boolean => this.#isCurrent(groupGeneration) && !watch.disposed;
    const groupHash = this.#groupHash;
    const fields = diagnostics.beginWatchRead(watch, {
      contextId,
      groupGeneration,
      groupHash,
      isCurrent,
    });
    let stage = 'read';
    let startedAt = performance.now();
    const finish = (): void => {
      // While an answer grows, the watch is read several times a second.
      if (fields.watchState === 'first_read')
        diagnostics.observeWatch(contextId, stage, watch.kind, startedAt, undefined, fields);
      startedAt = performance.now();
    };
    try {
      const result = await this.#client.bounded((limit) => watch.read(contextId, limit), signal);
      if (!isCurrent()) return false;
      finish();
      stage = 'validate';
      watch.validate(result, contextId);
      finish();
      stage = 'apply';
      watch.apply(result, signal);
      finish();
      diagnostics.noteApplied(watch, contextId);
      this.#read.add(watch);
      return true;
    } catch (error) {
      if (!isCurrent()) return false;
      diagnostics.observeWatch(contextId, stage, watch.kind, startedAt, error, fields);
      if (isRetryable(error)) this.failed(error, groupGeneration, { fields: { ...fields, stage } });
      else {
        // The others can go on.
        this.#refused.add(watch);
        watch.fail(toCollaborationCommandError(error));
      }
      return false;
    }
  }

  #report(failure: CollaborationClientError): void {
    for (const watch of this.#client.watchEntries()) {
      try {
        watch.fail(failure);
      } catch {
        // Another view still learns of it.
      }
    }
  }
}
