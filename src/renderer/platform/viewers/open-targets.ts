import { useEffect, useMemo, useSyncExternalStore } from 'react';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { OpenTarget } from '#shared/files/file-actions.ts';
import type { ConversationFile } from '#shared/files/file-records.ts';
import { usePageSession, useRpc } from '../identity/page-context.ts';

const maxQueries = 50;
const answerLifetimeMs = 60_000;
const loadDelayMs = 150;

interface OpenTargetsAnswer {
  success: boolean;
  /** The programs that can open the file. */
  applications: { target: OpenTarget; name: string; icon: string | null; isDefault?: boolean }[];
}

interface QueryState {
  answer?: OpenTargetsAnswer;
  error?: unknown;
  expiresAt: number;
  isLoading: boolean;
}

class OpenTargetsQuery {
  readonly #read: () => Promise<OpenTargetsAnswer>;
  readonly #changes = new Emitter();
  #subscribers = 0;
  #state: QueryState = { expiresAt: 0, isLoading: false };

  constructor(read: () => Promise<OpenTargetsAnswer>) {
    this.#read = read;
  }

  get isActive(): boolean {
    return this.#subscribers > 0 || this.#state.isLoading;
  }

  get isExpired(): boolean {
    return this.#state.expiresAt <= Date.now();
  }

  readonly getState = (): QueryState => this.#state;

  readonly subscribe = (listener: () => void): Dispose => {
    const off = this.#changes.on(listener);
    this.#subscribers += 1;
    return () => {
      this.#subscribers -= 1;
      off();
    };
  };

  /** Loads the targets, unless a fresh and successful answer is known. */
  readonly load = async (): Promise<void> => {
    if (this.#state.isLoading || (this.#state.answer?.success && !this.isExpired)) return;
    this.#set({ ...this.#state, isLoading: true });
    const outcome = await this.#read().then(
      (answer) => ({ answer }),
      (error: unknown) => ({ error }),
    );
    this.#set({ ...outcome, isLoading: false, expiresAt: Date.now() + answerLifetimeMs });
  };

  #set(state: QueryState): void {
    this.#state = state;
    this.#changes.emit();
  }
}

/** Remembers which programs can open the files that were shown last. */
class OpenTargetsQueryCache {
  readonly #queries = new Map<string, OpenTargetsQuery>();
  readonly #read: (target: ConversationFile) => Promise<OpenTargetsAnswer>;

  constructor(deps: { read: (target: ConversationFile) => Promise<OpenTargetsAnswer> }) {
    this.#read = deps.read;
  }

  getQuery(target: ConversationFile, contextKey: string): OpenTargetsQuery {
    const key = JSON.stringify([contextKey, target]);
    const query = this.#queries.get(key) ?? new OpenTargetsQuery(() => this.#read(target));
    this.#queries.delete(key);
    this.#queries.set(key, query);
    for (const [oldKey, old] of this.#queries) {
      if (this.#queries.size <= maxQueries) break;
      if (old !== query && !old.isActive) this.#queries.delete(oldKey);
    }
    return query;
  }
}

const caches = new WeakMap<object, OpenTargetsQueryCache>();

/** Returns the cache that all menus of the page's connection share. */
function cacheOf(rpc: ReturnType<typeof useRpc>): OpenTargetsQueryCache {
  const cache =
    caches.get(rpc) ??
    new OpenTargetsQueryCache({ read: (target) => rpc.files.openTargets.query(target) });
  caches.set(rpc, cache);
  return cache;
}

/** Loads the programs that can open a file, once the target has stopped changing. */
export function useOpenTargets({ subChatId, path }: ConversationFile, enabled: boolean) {
  const cache = cacheOf(useRpc());
  const { activationId } = usePageSession().scope;
  const query = useMemo(
    () => cache.getQuery({ subChatId, path }, activationId),
    [cache, subChatId, path, activationId],
  );
  const state = useSyncExternalStore(query.subscribe, query.getState);
  const { isExpired } = query;
  useEffect(() => {
    if (!enabled || !isExpired) return undefined;
    const timer = setTimeout(() => void query.load(), loadDelayMs);
    return () => clearTimeout(timer);
  }, [query, state, enabled, isExpired]);
  return {
    loading: state.isLoading || isExpired,
    ready: state.answer?.success === true,
    targets: state.answer?.applications ?? [],
    error: state.error,
    load: query.load,
  };
}
