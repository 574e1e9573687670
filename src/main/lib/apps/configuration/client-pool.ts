import { randomUUID } from 'node:crypto';
import type { ConfigClient } from '#main/lib/remote-config/service/config-client.ts';
import { isGeneratedJsonValue } from '#shared/apps/descriptors/schema-descriptors.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { delay, untilAborted } from '#shared/async/abort.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { JsonValue } from '#shared/json.ts';
import { isPlainRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { deepFreeze } from '#shared/profile/merge.ts';

/** The value of one key as an application sees it. */
export interface ConfigObservation {
  readonly namespace: string;
  readonly key: string;
  /** Changes with the account and with the service that the values come from. */
  readonly contextId: string;
  /** Rises with each change of the namespace. */
  readonly revision: number;
  /** "stale" values were confirmed before, but the service does not answer now. */
  readonly status: 'unavailable' | 'pending' | 'stale' | 'ready';
  /** False if the key has no value. Present once the service has answered, as is the value. */
  readonly found?: boolean;
  readonly value?: JsonValue;
}

/** How long a caller waits. */
export interface WaitBudget {
  readonly signal?: AbortSignal;
  /** In milliseconds since the epoch. */
  readonly deadlineAt?: number;
}

type ConfigSource = Pick<
  ConfigClient,
  'getNamespaceConfigs' | 'isConfirmed' | 'onFetched' | 'onFetchError' | 'watch'
>;

interface Deps {
  /** Returns the client of the signed-in account, if it has one. */
  readonly getClient: () => ConfigSource | undefined;
  readonly onClientChanged: (listener: () => void) => Dispose;
  /** Returns a value that this device sets in place of the remote one. */
  readonly readLocalOverride?: (namespace: string, key: string) => unknown;
  readonly log: Pick<CategoryLogger, 'warn'>;
}

interface KeyValue {
  readonly serialized: string;
  readonly value: JsonValue;
}

type Snapshot = ReadonlyMap<string, KeyValue>;

interface NamespaceEntry {
  readonly namespace: string;
  contextId: string;
  revision: number;
  /** True once the service has answered for this context. */
  confirmed: boolean;
  phase: 'pending' | 'unavailable' | 'ready' | 'stale';
  snapshot: Snapshot;
  client: ConfigSource | undefined;
  subscriptions: Dispose[];
  leases: number;
  /** Fires with the changed keys, or without them if every observation has changed. */
  readonly changes: Emitter<ReadonlySet<string> | undefined>;
}

/** Keeps a namespace up to date until it is released. */
export interface ConfigLease {
  /** Resolves once the service has answered, or cannot be reached. */
  readonly waitForConfirmation: (budget: WaitBudget) => Promise<void>;
  /** Throws once the lease was released. */
  readonly assertCurrent: () => void;
  readonly read: (key: string) => ConfigObservation;
  readonly onChanged: (listener: (keys: ReadonlySet<string> | undefined) => void) => Dispose;
  readonly release: Dispose;
}

/** Shares the remote configuration of the signed-in account among applications. */
export class AppMirtClientPool {
  readonly #deps: Deps;
  readonly #entries = new Map<string, NamespaceEntry>();
  readonly #stopFollowing: Dispose;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#stopFollowing = deps.onClientChanged(() => {
      for (const entry of this.#entries.values()) this.#connect(entry);
    });
  }

  dispose(): void {
    this.#stopFollowing();
    for (const entry of this.#entries.values()) disposeAll(entry.subscriptions.splice(0));
    this.#entries.clear();
  }

  acquire(namespace: string): ConfigLease {
    const entry = this.#entries.get(namespace) ?? this.#open(namespace);
    entry.leases += 1;
    let isReleased = false;
    return {
      waitForConfirmation: (budget) => waitForAnswer(entry, budget),
      assertCurrent: () => {
        if (!isReleased && this.#entries.get(namespace) === entry) return;
        throw new AgentCapabilityError('CAPABILITY_REVOKED', 'The configuration was released');
      },
      read: (key) => this.#readObservation(entry, key),
      onChanged: entry.changes.on,
      release: () => {
        if (isReleased) return;
        isReleased = true;
        entry.leases -= 1;
        if (entry.leases > 0) return;
        disposeAll(entry.subscriptions.splice(0));
        this.#entries.delete(namespace);
      },
    };
  }

  #open(namespace: string): NamespaceEntry {
    const entry: NamespaceEntry = {
      namespace,
      contextId: '',
      revision: 0,
      confirmed: false,
      phase: 'pending',
      snapshot: new Map(),
      client: undefined,
      subscriptions: [],
      leases: 0,
      changes: new Emitter((error) => this.#deps.log.warn('A listener has failed', { error })),
    };
    this.#entries.set(namespace, entry);
    this.#connect(entry);
    return entry;
  }

  /** Starts again with the client of the current account. Nothing of an earlier account remains. */
  #connect(entry: NamespaceEntry): void {
    const client = this.#deps.getClient();
    disposeAll(entry.subscriptions.splice(0));
    Object.assign(entry, {
      contextId: randomUUID(),
      confirmed: false,
      phase: client ? 'pending' : 'unavailable',
      snapshot: new Map(),
      client,
    });
    if (client) {
      entry.subscriptions = [
        client.onFetched(() => this.#acceptFetch(entry, client)),
        client.onFetchError(() => this.#rejectFetch(entry)),
      ];
      client.watch(entry.namespace);
    }
    this.#announce(entry);
    if (client) this.#acceptFetch(entry, client);
  }

  #acceptFetch(entry: NamespaceEntry, client: ConfigSource): void {
    // The client may have asked before it learnt of this namespace.
    if (entry.client !== client || !client.isConfirmed(entry.namespace)) return;
    let snapshot: Snapshot;
    try {
      snapshot = copySnapshot(client.getNamespaceConfigs(entry.namespace));
    } catch (error) {
      const { namespace } = entry;
      this.#deps.log.warn('Invalid remote configuration of applications', { namespace, error });
      this.#rejectFetch(entry);
      return;
    }
    const wasReady = entry.phase === 'ready';
    const keys = new Set([...entry.snapshot.keys(), ...snapshot.keys()]);
    const changed = [...keys].filter(
      (key) => entry.snapshot.get(key)?.serialized !== snapshot.get(key)?.serialized,
    );
    Object.assign(entry, { snapshot, confirmed: true, phase: 'ready' });
    if (!wasReady) this.#announce(entry);
    else if (changed.length > 0) this.#announce(entry, new Set(changed));
  }

  #rejectFetch(entry: NamespaceEntry): void {
    const phase = entry.confirmed ? 'stale' : 'unavailable';
    if (entry.phase === phase) return;
    entry.phase = phase;
    this.#announce(entry);
  }

  #announce(entry: NamespaceEntry, keys?: ReadonlySet<string>): void {
    entry.revision += 1;
    entry.changes.emit(keys);
  }

  #readObservation(entry: NamespaceEntry, key: string): ConfigObservation {
    const { namespace, contextId, revision, confirmed, phase, snapshot } = entry;
    const observation = { namespace, key, contextId, revision };
    if (!confirmed) {
      const status = phase === 'unavailable' ? 'unavailable' : 'pending';
      return Object.freeze({ ...observation, status });
    }
    const status = phase === 'stale' ? 'stale' : 'ready';
    const override = this.#deps.readLocalOverride?.(namespace, key);
    const known = override === undefined ? snapshot.get(key) : copyValue(override);
    return Object.freeze({
      ...observation,
      status,
      found: known !== undefined,
      ...(known && { value: known.value }),
    });
  }
}

/** Waits until the service has answered, or cannot be reached. */
async function waitForAnswer(entry: NamespaceEntry, budget: WaitBudget): Promise<void> {
  let stop: Dispose = () => {};
  const answer = new Promise<void>((resolve) => {
    const check = (): void => {
      if (entry.phase !== 'pending') resolve();
    };
    stop = entry.changes.on(check);
    check();
  });
  await waitWithBudget(answer, budget).finally(stop);
}

/** Copies the values of a namespace, so that no application can change what others see. */
export function copySnapshot(configs: unknown): Snapshot {
  if (configs === undefined) return new Map();
  if (!isPlainRecord(configs)) throw new TypeError('配置命名空间无效');
  return new Map(
    Object.entries(configs).map(([key, entry]) => {
      if (!isPlainRecord(entry) || !Object.hasOwn(entry, 'value')) {
        throw new TypeError('配置值不是有限 JSON');
      }
      return [key, copyValue(entry.value)];
    }),
  );
}

function copyValue(value: unknown): KeyValue {
  if (!isGeneratedJsonValue(value)) throw new TypeError('配置值不是有限 JSON');
  const serialized = JSON.stringify(value);
  return { serialized, value: deepFreeze(JSON.parse(serialized) as JsonValue) };
}

/** Waits for the promise as long as the caller does. */
export async function waitWithBudget<Value>(
  promise: Promise<Value>,
  { signal, deadlineAt }: WaitBudget,
): Promise<Value> {
  const over = new AbortController();
  const cancelled = () => new AgentCapabilityError('INVOCATION_CANCELLED', 'cancelled');
  const late = async (): Promise<never> => {
    await delay(Math.max(0, Number(deadlineAt) - Date.now()), over.signal);
    throw new AgentCapabilityError('DEADLINE_EXCEEDED', 'deadline_exceeded');
  };
  try {
    if (signal?.aborted) throw cancelled();
    return await untilAborted(
      Promise.race(deadlineAt === undefined ? [promise] : [promise, late()]),
      signal,
    );
  } catch (error) {
    throw signal?.aborted ? cancelled() : error;
  } finally {
    over.abort();
  }
}
