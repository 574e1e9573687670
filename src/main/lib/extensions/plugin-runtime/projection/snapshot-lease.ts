import path from 'node:path';
import type { ArtifactLease } from '../artifacts/artifact-leases.ts';
import type { PluginProjection } from './projection-store.ts';

/** Keeps what an engine has received from the plugins on disk, usually until the end of a turn. */
export interface SnapshotLease {
  readonly snapshotId: string;
  readonly projectionId: string;
  /** Returns a further lease on the same projection. Throws if this one has been released. */
  retain(): SnapshotLease;
  release(): Promise<void>;
}

interface LeaseInput {
  projection?: Pick<PluginProjection, 'state' | 'projectionId' | 'rootDir'>;
  /** Identifies what is leased if there is no projection. */
  scopeId?: string;
  snapshotId: string;
  /** Retained by each lease, and released with it. */
  artifactLease?: ArtifactLease;
  /** Runs once for each lease, including those that were retained. */
  onReleased?: () => void | Promise<void>;
}

/** The number of leases on each projection directory. */
const leaseCounts = new Map<string, number>();

export function acquirePluginRuntimeSnapshotLease(input: LeaseInput): SnapshotLease {
  const { projection, scopeId, snapshotId, onReleased } = input;
  const projectionId = projection?.projectionId ?? scopeId;
  if (!projectionId) {
    throw new Error('Plugin Runtime snapshot lease requires a projection or scope ID');
  }
  const artifactLease = input.artifactLease?.retain();
  const root = projection?.state === 'ready' ? path.resolve(projection.rootDir) : undefined;
  if (root) leaseCounts.set(root, (leaseCounts.get(root) ?? 0) + 1);
  let isReleased = false;
  return {
    snapshotId,
    projectionId,
    retain() {
      if (isReleased) throw new Error('Cannot retain a released Plugin Runtime snapshot lease');
      return acquirePluginRuntimeSnapshotLease({ ...input, artifactLease });
    },
    async release() {
      if (isReleased) return;
      isReleased = true;
      if (root) dropLease(root);
      await artifactLease?.release();
      await onReleased?.();
    },
  };
}

export function isProjectionLeased(projectionRoot: string): boolean {
  return leaseCounts.has(path.resolve(projectionRoot));
}

function dropLease(root: string): void {
  const count = (leaseCounts.get(root) ?? 1) - 1;
  if (count > 0) leaseCounts.set(root, count);
  else leaseCounts.delete(root);
}
