import { randomUUID } from 'node:crypto';
import { mkdir, readdir, readFile, rm } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import type { Lease } from '#main/lib/system/lease.ts';
import { errorCode } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import { type CloudSnapshot, cloudSnapshotSchema } from '../client/snapshot.ts';
import { CloudMemoryMigrationIssue } from '../errors.ts';
import { isSoleFile, statIfExists } from '../replica/account-root.ts';
import { projectRolloutLocalMemory, writeProjectedFiles } from '../replica/projected-files.ts';
import { readStateFile } from './state-files.ts';

/** What the user wants to happen with changes that were made while cloud memory was off. */
export const rejoinChoiceSchema = z.enum(['waiting', 'accepted', 'failed', 'skipped']);
export type RejoinChoice = z.infer<typeof rejoinChoiceSchema>;

export interface RolloutWorkspace {
  /** What the cloud held when the working copy was made. */
  baseline: CloudSnapshot;
  /** The directory of the working copy. */
  files: string;
}

export const rolloutProgressSchema = z.object({
  /** Identifies the input that the progress belongs to. */
  digest: z.string(),
  id: z.string(),
  /** The index of the next step. */
  next: z.int(),
  writing: z.boolean().optional(),
  personaVersion: z.string().optional(),
  core: z.unknown().optional(),
  done: z.boolean(),
});
export type RolloutProgress = z.infer<typeof rolloutProgressSchema>;

const name = 'rollout-local';

export async function hasRolloutWorkspace(root: string): Promise<boolean> {
  return (await statIfExists(path.join(root, name))) !== undefined;
}

/** Makes a working copy of the snapshot, in which the memory goes on while the cloud cannot be used. */
export async function createRolloutWorkspace(
  root: string,
  snapshot: CloudSnapshot,
  lease: Lease,
): Promise<void> {
  const temporary = path.join(root, `migration-${randomUUID()}.tmp`);
  try {
    const files = projectRolloutLocalMemory(snapshot);
    await mkdir(temporary, { mode: 0o700 });
    await writeProjectedFiles(path.join(temporary, 'files'), files, lease);
    await lease.writeFile(path.join(temporary, 'baseline.json'), JSON.stringify(snapshot));
    await lease.rename(temporary, path.join(root, name));
  } finally {
    await rm(temporary, { recursive: true, force: true });
  }
}

export async function openRolloutWorkspace(root: string): Promise<RolloutWorkspace> {
  await assertWorkspaceDirectory(root);
  const directory = path.join(root, name);
  const files = path.join(directory, 'files');
  const baseline = path.join(directory, 'baseline.json');
  const isComplete =
    (await statIfExists(baseline))?.isFile() &&
    (await statIfExists(files))?.isDirectory() &&
    (await statIfExists(path.join(files, 'memory')))?.isDirectory();
  if (!isComplete) throw new Error('Invalid rollout workspace');
  const snapshot = cloudSnapshotSchema.parse(parseJson(await readFile(baseline, 'utf8')));
  return { baseline: snapshot, files };
}

/** Ends the working copy. Its files are kept beside the archive, out of use. */
export async function retireRolloutWorkspace(root: string, lease: Lease): Promise<void> {
  const retired = path.join(root, `${name}-${randomUUID()}`);
  await lease.rename(path.join(root, name), retired);
  // These hold what the user may have deleted from the files.
  for (const file of ['baseline.json', 'input.json']) {
    await rm(path.join(retired, file), { force: true });
  }
}

export async function removeRetiredWorkspaces(root: string): Promise<void> {
  for (const entry of await readdir(root)) {
    if (entry.startsWith(`${name}-`)) await rm(path.join(root, entry), { recursive: true });
  }
}

export async function readRejoinChoice(root: string): Promise<RejoinChoice | undefined> {
  await assertWorkspaceDirectory(root);
  const file = path.join(root, name, 'choice');
  const stats = await statIfExists(file);
  if (!stats) return undefined;
  if (!stats.isFile()) throw new Error('Invalid rollout choice file');
  const { data } = rejoinChoiceSchema.safeParse(await readFile(file, 'utf8'));
  if (!data) throw new Error('Invalid rollout choice');
  return data;
}

export async function saveRejoinChoice(
  root: string,
  choice: RejoinChoice,
  lease: Lease,
): Promise<void> {
  await assertWorkspaceDirectory(root);
  await lease.writeFile(path.join(root, name, 'choice'), choice);
}

/** Returns how far the work on an input has come. Throws if work on another input was left half done. */
export async function readProgress(file: string, digest: string): Promise<RolloutProgress> {
  const fresh = { digest, id: randomUUID(), next: 0, done: false };
  const stats = await statIfExists(file);
  if (!stats) return fresh;
  if (!isSoleFile(stats)) throw new CloudMemoryMigrationIssue('unsafe_journal');
  const text = await readStateFile(path.dirname(file), path.basename(file));
  const progress = rolloutProgressSchema.parse(parseJson(text ?? ''));
  if (progress.digest === digest) return progress;
  const { next, writing, personaVersion, core, done } = progress;
  const isStarted =
    next !== 0 || writing || personaVersion !== undefined || core !== undefined || done;
  if (isStarted) throw new CloudMemoryMigrationIssue('migration_progress_mismatch');
  return fresh;
}

async function assertWorkspaceDirectory(root: string): Promise<void> {
  const stats = await statIfExists(path.join(root, name)).catch((error: unknown) => {
    if (errorCode(error) !== 'ENOTDIR') throw error;
  });
  if (!stats?.isDirectory()) throw new Error('Invalid rollout workspace directory');
}
