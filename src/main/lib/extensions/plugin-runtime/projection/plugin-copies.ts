import path from 'node:path';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { PluginArtifactStore } from '../artifacts/plugin-artifacts.ts';
import type { PluginRuntimeSnapshot } from '../snapshot.ts';
import { type ProjectedPlugins, projectPlugins } from './prepared-plugins.ts';
import { PluginProjectionStore } from './projection-store.ts';

/** Copies plugins into the directories of their identities, and removes the copies that are out of date. */
export class PluginCopies {
  readonly #log: CategoryLogger;
  /** The leases on copies are counted in their store, so each directory has one store. */
  readonly #stores = new Map<string, PluginArtifactStore>();
  /** The copies that were kept when each directory was last searched for old ones. */
  readonly #pruned = new Map<string, string>();

  constructor({ log }: { log: CategoryLogger }) {
    this.#log = log;
  }

  async project(
    snapshot: PluginRuntimeSnapshot,
    cacheDirectory: string,
  ): Promise<ProjectedPlugins> {
    const log = this.#log;
    const artifacts = this.#open(artifactCacheRoot(cacheDirectory));
    const projections = new PluginProjectionStore(
      path.join(cacheDirectory, 'projections'),
      canonicalJsonDigest(cacheDirectory),
    );
    const projected = await projectPlugins(snapshot, { artifacts, projections, log });
    try {
      await projections.prune();
      await this.#pruneOnce(artifacts, projected.artifactIds);
    } catch (error) {
      log.warn('Failed to remove old copies of plugins', { error: errorMessage(error) });
    }
    return projected;
  }

  /** Makes the next copy of a plugin look for old ones to remove. */
  invalidatePruneState(cacheRoot: string): void {
    this.#pruned.delete(cacheRoot);
  }

  /** Removes the copies of all other packages, or has them removed when their last session ends. */
  removeInactive(cacheRoot: string, activePackageNames: readonly string[]): Promise<void> {
    return this.#open(cacheRoot).removeInactive(activePackageNames);
  }

  async #pruneOnce(artifacts: PluginArtifactStore, keptIds: ReadonlySet<string>): Promise<void> {
    const kept = [...keptIds].toSorted().join();
    if (this.#pruned.get(artifacts.cacheRoot) === kept) return;
    await artifacts.prune(keptIds);
    this.#pruned.set(artifacts.cacheRoot, kept);
  }

  #open(cacheRoot: string): PluginArtifactStore {
    const store = this.#stores.get(cacheRoot) ?? new PluginArtifactStore(cacheRoot);
    this.#stores.set(cacheRoot, store);
    return store;
  }
}

/** Returns the directory with the copies of an identity's plugins. */
export function artifactCacheRoot(cacheDirectory: string): string {
  return path.resolve(cacheDirectory, 'artifacts');
}
