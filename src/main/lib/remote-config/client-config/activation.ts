import type { CategoryLogger } from '#shared/logger.ts';
import type { ClientConfigAdapterRegistry } from './adapter-registry.ts';
import type { ModuleCacheRepository } from './module-cache.ts';

/** "skipped" means that nothing was fetched, "stale" that the identity ended meanwhile. */
export type RefreshStatus = 'applied' | 'unchanged' | 'failed' | 'skipped' | 'stale';

/** What the work for one identity shares. It ends when `signal` aborts, and late results are then dropped. */
export interface Activation {
  epoch: number;
  signal: AbortSignal;
  registry: ClientConfigAdapterRegistry;
  /** Returns undefined until the store may be used. */
  moduleCache: () => ModuleCacheRepository | undefined;
  now: () => number;
  monotonicNow: () => number;
  defaultPollIntervalMs: number;
  /** Returns the deadline of the next regular refresh, spread so that clients do not all ask at once. */
  nextPollDeadline: () => number;
  /** Must be called whenever a deadline changes. */
  scheduleCoordinator: () => void;
  log: CategoryLogger;
}
