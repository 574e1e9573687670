import { lstat, readdir, readFile, rm, utimes } from 'node:fs/promises';
import type { Dirent } from 'node:fs';
import path from 'node:path';
import * as z from 'zod';
import { isRecord, parseJson } from '#shared/json.ts';
import { skillDocumentPath } from '../../skills/skill-document.ts';
import { isMissingPathError, lstatIfExists } from '../runtime-paths.ts';

export const projectionMarkerName = '.complete';
export const projectedSkillsName = 'skills';
export const baseSkillsName = 'base-skills';
export const buildOwnerName = '.owner.json';
export const lockDirectoryName = '.locks';
export const temporaryProjectionPrefix = '.projection-';
const temporaryProjectionPattern = /^\.projection-[A-Za-z0-9]{6}$/;
const unusedAgeMs = 7 * 24 * 60 * 60_000;
const staleProjectionAgeMs = 60 * 60_000;
const staleLockAgeMs = 10 * 60_000;

const manifestSchema = z.object({
  schemaVersion: z.literal(2),
  projectionId: z.string(),
  snapshotId: z.string(),
  scopeDigest: z.string(),
  runtimeSkillNames: z.record(z.string(), z.string().regex(/^[a-z0-9-]{1,64}$/)),
  isolatedBaseSkills: z.boolean(),
});

export type ProjectionManifest = z.infer<typeof manifestSchema>;

/** Returns the manifest of a projection that is complete, or undefined. Never throws. */
export async function readProjectionManifest(
  projectionDir: string,
  expectedScopeDigest?: string,
): Promise<ProjectionManifest | undefined> {
  try {
    const text = await readFile(path.join(projectionDir, projectionMarkerName), 'utf8');
    const manifest = manifestSchema.parse(JSON.parse(text));
    if (expectedScopeDigest !== undefined && manifest.scopeDigest !== expectedScopeDigest) {
      return undefined;
    }
    const skills = path.join(projectionDir, projectedSkillsName);
    const directories = [
      skills,
      ...(manifest.isolatedBaseSkills ? [path.join(projectionDir, baseSkillsName)] : []),
    ];
    const documents = Object.values(manifest.runtimeSkillNames).map((name) =>
      skillDocumentPath(path.join(skills, name)),
    );
    const [foundDirectories, foundDocuments] = await Promise.all([
      Promise.all(directories.map((directory) => lstat(directory))),
      Promise.all(documents.map((file) => lstat(file))),
    ]);
    const isWhole =
      foundDirectories.every((found) => found.isDirectory()) &&
      foundDocuments.every((found) => found.isFile());
    return isWhole ? manifest : undefined;
  } catch {
    return undefined;
  }
}

/**
 * Removes the builds and locks that a crash has left behind. With a scope digest, only the builds of that scope
 * are removed.
 */
export async function cleanupStaleBuildArtifacts(
  projectionRoot: string,
  entries: readonly Dirent[],
  scopeDigest?: string,
  now = Date.now(),
): Promise<void> {
  const isOlderThan = async (directory: string, age: number): Promise<boolean> => {
    const found = await lstatIfExists(directory);
    return found !== undefined && now - Number(found.mtimeMs) > age;
  };
  for (const entry of entries) {
    if (!entry.isDirectory() || !temporaryProjectionPattern.test(entry.name)) continue;
    const directory = path.join(projectionRoot, entry.name);
    if (scopeDigest !== undefined && (await readOwner(directory)) !== scopeDigest) continue;
    if (await isOlderThan(directory, staleProjectionAgeMs)) await removeTree(directory);
  }
  if (scopeDigest !== undefined) return;
  const lockRoot = path.join(projectionRoot, lockDirectoryName);
  const locks = await readdir(lockRoot, { withFileTypes: true }).catch((error: unknown) => {
    if (isMissingPathError(error)) return [];
    throw error;
  });
  for (const lock of locks) {
    const directory = path.join(lockRoot, lock.name);
    const isLock = lock.isDirectory() && lock.name.endsWith('.lock');
    if (isLock && (await isOlderThan(directory, staleLockAgeMs))) await removeTree(directory);
  }
}

/** Marks the directory as used now. */
export async function touchDirectory(directory: string): Promise<void> {
  const now = new Date();
  await utimes(directory, now, now).catch(() => {});
}

/** Removes the visible directories below the root that have not been used for a week. */
export async function removeUnusedDirectories(
  root: string,
  { isInUse = () => false, now = Date.now() }: UnusedOptions = {},
): Promise<void> {
  for (const entry of await readdir(root, { withFileTypes: true })) {
    if (!entry.isDirectory() || entry.name.startsWith('.')) continue;
    const directory = path.join(root, entry.name);
    const found = await lstatIfExists(directory);
    const isUnused = found && now - Number(found.mtimeMs) > unusedAgeMs;
    if (isUnused && !isInUse(directory)) await removeTree(directory);
  }
}

interface UnusedOptions {
  isInUse?: (directory: string) => boolean;
  now?: number;
}

async function readOwner(directory: string): Promise<string | undefined> {
  const text = await readFile(path.join(directory, buildOwnerName), 'utf8').catch(() => '');
  const owner = parseJson(text);
  return isRecord(owner) && typeof owner.scopeDigest === 'string' ? owner.scopeDigest : undefined;
}

export function removeTree(directory: string): Promise<void> {
  return rm(directory, { recursive: true, force: true, maxRetries: 3 });
}
