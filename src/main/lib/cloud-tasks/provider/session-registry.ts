import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { CloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import { MemorySessionCache, type SessionCache } from '../connection/session-cache.ts';
import type { CloudAttempt } from './cloud-attempt.ts';
import type { CloudAttemptService } from './cloud-attempts.ts';
import type { CloudSessionProvider, CloudSessionSnapshot } from './cloud-session-provider.ts';
import { CloudProviderError } from './provider-error.ts';
import type { CloudBinding } from './view-snapshot.ts';

interface Consumer {
  /** The window. */
  owner: string;
  subscriptionId: string;
}

interface Entry {
  binding: CloudBinding;
  provider: CloudSessionProvider;
  unsubscribe: Dispose;
  consumers: Set<Consumer>;
  leases: number;
  /** Grows each time the service refuses the task. What was read from it before is then outdated. */
  sourceGeneration: number;
  sourceAvailable: boolean;
}

interface OpenRequest {
  scope: CloudScope;
  taskId: string;
  /** Chosen by the window for each view of a task. */
  subscriptionId: string;
}

export interface CloudTaskChange extends Consumer {
  taskId: string;
  snapshot: CloudSessionSnapshot;
}

interface Options {
  attempts: CloudAttemptService;
  /** Each provider gets the cache for the sessions that it opens. */
  createProvider: (binding: CloudBinding, cache: SessionCache) => CloudSessionProvider;
}

/** Holds one provider for each cloud task that is in use, whatever the number of windows that show it. */
export class CloudSessionRegistry {
  readonly #options: Options;
  readonly #entries = new Map<string, Entry>();
  readonly #changed = new Emitter<CloudTaskChange>();
  readonly #unfollowAttempts: Dispose;
  /** Belongs to one identity and one configuration of the service. */
  #cache = new MemorySessionCache();
  #isClosed = false;

  constructor(options: Options) {
    this.#options = options;
    // Whether the user can send a message depends on the deliveries too.
    this.#unfollowAttempts = options.attempts.subscribe(({ taskId = '' }) =>
      this.#entries.get(taskId)?.provider.refresh(),
    );
  }

  /** Calls the listener for each view of a task that has changed. */
  subscribe(listener: (change: CloudTaskChange) => void): Dispose {
    return this.#changed.on(listener);
  }

  /** Opens a view of a task. Resolves with the snapshot also if the session cannot be opened. */
  async open(owner: string, request: OpenRequest): Promise<CloudSessionSnapshot> {
    const { scope, taskId, subscriptionId } = request;
    this.#options.attempts.assertScope(scope);
    const known = this.#findConsumer(owner, subscriptionId);
    if (known && known.entry.binding.taskId !== taskId)
      throw new CloudProviderError('ATTEMPT_CONFLICT');
    const entry = known?.entry ?? this.#requireEntry(taskId);
    const consumer = known?.consumer ?? { owner, subscriptionId };
    entry.consumers.add(consumer);
    let { provider } = entry;
    await provider.open();
    // The configuration may have changed meanwhile.
    while (provider !== entry.provider) {
      provider = entry.provider;
      await provider.open();
    }
    if (this.#entries.get(taskId) !== entry || !entry.consumers.has(consumer))
      throw new CloudProviderError('STALE_CONTEXT');
    this.#observe(taskId, provider.getSnapshot());
    return provider.getSnapshot();
  }

  snapshot(owner: string, { scope, subscriptionId }: OpenRequest): CloudSessionSnapshot {
    this.#options.attempts.assertScope(scope);
    const found = this.#findConsumer(owner, subscriptionId);
    if (!found) throw new CloudProviderError('NOT_FOUND');
    return found.entry.provider.getSnapshot();
  }

  /** Closes a view. */
  close(owner: string, subscriptionId: string): void {
    const found = this.#findConsumer(owner, subscriptionId);
    if (!found) return;
    found.entry.consumers.delete(found.consumer);
    this.#releaseUnused(found.entry);
  }

  closeWindow(owner: string): void {
    for (const entry of this.#entries.values())
      for (const consumer of entry.consumers)
        if (consumer.owner === owner) this.close(owner, consumer.subscriptionId);
  }

  hasConsumer(owner: string, taskId: string): boolean {
    return [...(this.#entries.get(taskId)?.consumers ?? [])].some((each) => each.owner === owner);
  }

  /** Keeps the task's provider until `release` is called. */
  acquire(taskId: string) {
    const entry = this.#requireEntry(taskId);
    const { provider } = entry;
    entry.leases += 1;
    let isReleased = false;
    return {
      provider,
      isCurrent: (): boolean =>
        this.#entries.get(taskId) === entry && entry.provider === provider && !isReleased,
      release: (): void => {
        if (isReleased) return;
        isReleased = true;
        entry.leases -= 1;
        this.#releaseUnused(entry);
      },
    };
  }

  /** Returns a function that tells whether the window still shows the same task from the same source. */
  captureConsumer(owner: string, taskId: string, subscriptionId?: string): () => boolean {
    const entry = this.#entries.get(taskId);
    const generation = entry?.sourceGeneration;
    const captured = [...(entry?.consumers ?? [])].filter(
      (consumer) =>
        consumer.owner === owner &&
        (subscriptionId === undefined || consumer.subscriptionId === subscriptionId),
    );
    return () =>
      entry !== undefined &&
      this.#entries.get(taskId) === entry &&
      entry.sourceAvailable &&
      entry.sourceGeneration === generation &&
      captured.some((consumer) => entry.consumers.has(consumer));
  }

  /** Replaces all providers, because the address or the policy of the service has changed. */
  reconfigure(): void {
    this.#cache = new MemorySessionCache();
    for (const entry of this.#entries.values()) {
      const { provider: outdated } = entry;
      entry.unsubscribe();
      entry.provider = this.#options.createProvider(entry.binding, this.#cache);
      entry.unsubscribe = this.#follow(entry);
      outdated.retire();
      void entry.provider.open();
    }
  }

  /** Marks what was read of a task, or of all tasks, as outdated. */
  invalidateTaskSource(taskId?: string): void {
    for (const entry of this.#entries.values()) {
      if (taskId !== undefined && entry.binding.taskId !== taskId) continue;
      entry.sourceGeneration += 1;
      entry.sourceAvailable = false;
      this.#notify(entry);
    }
  }

  dispose(): void {
    if (this.#isClosed) return;
    this.#isClosed = true;
    this.#unfollowAttempts();
    const entries = [...this.#entries.values()];
    this.#entries.clear();
    for (const { provider, unsubscribe } of entries) {
      unsubscribe();
      provider.dispose();
    }
  }

  #requireEntry(taskId: string): Entry {
    if (this.#isClosed) throw new CloudProviderError('STALE_CONTEXT');
    const known = this.#entries.get(taskId);
    if (known) return known;
    const binding = { scope: this.#options.attempts.scope, taskId };
    const entry: Entry = {
      binding,
      provider: this.#options.createProvider(binding, this.#cache),
      unsubscribe: () => {},
      consumers: new Set(),
      leases: 0,
      sourceGeneration: 0,
      sourceAvailable: true,
    };
    entry.unsubscribe = this.#follow(entry);
    this.#entries.set(taskId, entry);
    return entry;
  }

  /** Ends the connection of a task that nobody looks at. The task itself goes on. */
  #releaseUnused(entry: Entry): void {
    const { binding, consumers, leases, provider, unsubscribe } = entry;
    const isKnown = this.#entries.get(binding.taskId) === entry;
    if (!isKnown || consumers.size > 0 || leases > 0) return;
    this.#entries.delete(binding.taskId);
    unsubscribe();
    provider.dispose();
  }

  #findConsumer(owner: string, subscriptionId: string) {
    for (const entry of this.#entries.values())
      for (const consumer of entry.consumers)
        if (consumer.owner === owner && consumer.subscriptionId === subscriptionId)
          return { entry, consumer };
    return undefined;
  }

  #follow(entry: Entry): Dispose {
    return entry.provider.subscribe((snapshot) => {
      const { taskId } = entry.binding;
      const isRefused = snapshot.errorCode === 'FORBIDDEN' || snapshot.errorCode === 'NOT_FOUND';
      if (snapshot.state === 'ready') entry.sourceAvailable = true;
      else if (isRefused && entry.sourceAvailable) this.invalidateTaskSource(taskId);
      this.#observe(taskId, snapshot);
      this.#notify(entry);
    });
  }

  /** Moves the deliveries forward whose turn the session has begun or ended. */
  #observe(taskId: string, { view }: CloudSessionSnapshot): void {
    const { attempts } = this.#options;
    for (const attempt of attempts.all()) {
      const { turnId, started, ended } = attempt;
      const turn = view.projection.turns.get(turnId ?? '');
      if (attempt.taskId !== taskId || !attempt.sent || !turn || ended) continue;
      const hasEnded = turn.state !== 'running';
      if (started && !hasEnded) continue;
      const patch: Partial<CloudAttempt> = { requestId: turnId, started: true, ended: hasEnded };
      attempts.update(attempt, { ...patch, state: 'accepted', errorCode: undefined });
    }
  }

  #notify({ binding: { taskId }, consumers, provider }: Entry): void {
    const snapshot = provider.getSnapshot();
    for (const consumer of consumers) this.#changed.emit({ ...consumer, taskId, snapshot });
  }
}
