import { readdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';

const descriptorVersion = 2;

/** Returns the text that identifies one identity's copy of a CLI connector's skills. It names no account. */
export function identityProjectionDescriptor({
  scope,
  connectorId,
  configRevision,
}: {
  scope: LocalIdentityScope;
  connectorId: string;
  configRevision: number | string;
}): string {
  return JSON.stringify({
    version: descriptorVersion,
    identityDigest: sha256Hex(scope.identityKey),
    identityVersion: scope.identityVersion,
    activationDigest: sha256Hex(scope.activationId),
    connectorDigest: sha256Hex(connectorId),
    configRevision,
  });
}

/** Returns the name of a projection's directory. */
export function projectionDirectoryName(projectionName: string): string {
  return sha256Hex(projectionName).slice(0, 32);
}

/** Runs a removal while no engine reads the directory. */
interface ProjectionCoordinator {
  removeOrphan: (directory: string, remove: () => Promise<void>) => Promise<void>;
}

interface Deps {
  projectionRoot: string;
  isIdentityMode: boolean;
  /** Called after each removal. */
  markChanged: () => void;
  log: CategoryLogger;
}

/** Removes the projections that no connector needs any more. Files in the root stay. */
export async function removeOrphanCliSkillProjections(
  activeNames: readonly string[],
  { projectionRoot, isIdentityMode, markChanged, log }: Deps,
  coordinator?: ProjectionCoordinator,
): Promise<void> {
  if (isIdentityMode) return;
  const active = new Set(activeNames.map(projectionDirectoryName));
  const entries = await readdir(projectionRoot, { withFileTypes: true }).catch(() => []);
  for (const { name } of entries.filter(
    (entry) => entry.isDirectory() && !active.has(entry.name),
  )) {
    const directory = path.join(projectionRoot, name);
    const remove = (): Promise<void> => rm(directory, { recursive: true, force: true });
    await (coordinator ? coordinator.removeOrphan(directory, remove) : remove());
    markChanged();
    log.info('Removed orphan CLI skill projection', { name });
  }
}
