import { rm } from 'node:fs/promises';
import path from 'node:path';
import { errorCode } from '#shared/errors.ts';
import { makeTreeWritable } from './artifact-files.ts';

/** Keeps prepared plugin copies from being removed while a session uses them. */
export interface ArtifactLease {
  readonly artifactRoots: readonly string[];
  /** Returns a further lease on the same copies. Throws if this one has been released. */
  retain(): ArtifactLease;
  release(): Promise<void>;
}

/** "deferred" means that the copy is in use. It is removed when its last user releases it. */
export type RemovalOutcome = 'removed' | 'deferred' | 'failed';

const retryableRemovalCodes = ['EBUSY', 'EPERM', 'EACCES', 'ENOTEMPTY', 'EMFILE'];
const releasedMessage = 'Cannot retain a released Plugin Runtime artifact lease';

/** Removes a sealed copy. A missing one is fine. */
export async function removeArtifactTree(directory: string): Promise<void> {
  await makeTreeWritable(directory);
  await rm(directory, { recursive: true, force: true });
}

/** Counts the users of each artifact, and removes artifacts that nobody uses. */
export class ArtifactLeases {
  readonly #counts = new Map<string, number>();
  readonly #builds = new Map<string, number>();
  readonly #pendingEvictions = new Set<string>();
  readonly #removals = new Map<string, Promise<RemovalOutcome>>();
  readonly #removeTree: (directory: string) => Promise<void>;

  constructor(deps: { removeTree?: (directory: string) => Promise<void> } = {}) {
    this.#removeTree = deps.removeTree ?? removeArtifactTree;
  }

  isInUse(artifactDir: string): boolean {
    const root = path.resolve(artifactDir);
    return this.#counts.has(root) || this.#builds.has(root);
  }

  /** Keeps the artifact from being removed while `build` runs. */
  async whileBuilding<Result>(artifactDir: string, build: () => Promise<Result>): Promise<Result> {
    const root = path.resolve(artifactDir);
    addTo(this.#builds, root, 1);
    try {
      await this.#removals.get(root);
      return await build();
    } finally {
      addTo(this.#builds, root, -1);
    }
  }

  readonly acquirePluginRuntimeArtifactLease = (artifactDirs: readonly string[]): ArtifactLease => {
    const artifactRoots = [...new Set(artifactDirs.map((directory) => path.resolve(directory)))];
    artifactRoots.sort();
    for (const root of artifactRoots) addTo(this.#counts, root, 1);
    let isReleased = false;
    return {
      artifactRoots,
      retain: () => {
        if (isReleased) throw new Error(releasedMessage);
        return this.acquirePluginRuntimeArtifactLease(artifactRoots);
      },
      release: async () => {
        if (isReleased) return;
        isReleased = true;
        for (const root of artifactRoots) addTo(this.#counts, root, -1);
        const evictable = artifactRoots.filter(
          (root) => !this.#counts.has(root) && this.#pendingEvictions.has(root),
        );
        for (const root of evictable) await this.tryRemoveArtifactTarget(root);
      },
    };
  };

  async tryRemoveArtifactTarget(artifactDir: string): Promise<RemovalOutcome> {
    const root = path.resolve(artifactDir);
    if (this.isInUse(root)) return this.#defer(root);
    const running = this.#removals.get(root);
    if (running) {
      await running;
      return this.#pendingEvictions.has(root) ? 'deferred' : 'removed';
    }
    const removal = this.#remove(root).finally(() => this.#removals.delete(root));
    this.#removals.set(root, removal);
    return removal;
  }

  async #remove(root: string): Promise<RemovalOutcome> {
    try {
      await this.#removeTree(root);
    } catch (error) {
      const code = errorCode(error) ?? '';
      if (retryableRemovalCodes.includes(code)) return this.#defer(root);
      if (code !== 'ENOENT') return 'failed';
    }
    this.#pendingEvictions.delete(root);
    return 'removed';
  }

  #defer(root: string): RemovalOutcome {
    this.#pendingEvictions.add(root);
    return 'deferred';
  }
}

/** Returns one lease over all the given ones. Releasing it releases each, even if some of that fails. */
export function combinePluginRuntimeArtifactLeases(
  leases: readonly ArtifactLease[],
): ArtifactLease {
  const artifactRoots = [...new Set(leases.flatMap((lease) => lease.artifactRoots))].sort();
  let isReleased = false;
  return {
    artifactRoots,
    retain() {
      if (isReleased) throw new Error(releasedMessage);
      return combinePluginRuntimeArtifactLeases(leases.map((lease) => lease.retain()));
    },
    async release() {
      if (isReleased) return;
      isReleased = true;
      await Promise.allSettled(leases.map((lease) => lease.release()));
    },
  };
}

function addTo(counts: Map<string, number>, key: string, change: number): void {
  const count = (counts.get(key) ?? 0) + change;
  if (count > 0) counts.set(key, count);
  else counts.delete(key);
}
