import { copyFile, rm } from 'node:fs/promises';
import path from 'node:path';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { type MemoryTarget, memoryTargetSchema } from '#shared/memory/memory-records.ts';
import { getLocalMemoryDirectory } from './awareness-paths.ts';
import { writeAwarenessFile } from './awareness-writer.ts';
import { joinEntries, normalizeMemoryEntryForDedup, splitEntries } from './entry-text.ts';
import { AwarenessIdentityContext } from './identity-context.ts';
import { MemoryStore } from './memory-store.ts';
import { memoryFileNames } from './store-response.ts';
import { readEditedTextFile } from './text-file.ts';

/** The entries of each memory file that a reflection tidies. */
export type CoreEntries = Readonly<Record<MemoryTarget, readonly string[]>>;

const targets = memoryTargetSchema.options;

const log = createCategoryLogger('Reflection');

/** Copies the target's file, so that a reflection that is cut off by a crash loses nothing. It never throws. */
export async function createBackup(agentName: string, target: MemoryTarget): Promise<void> {
  const source = path.join(getLocalMemoryDirectory(agentName), memoryFileNames[target]);
  const backup = getBackupPath(agentName, target);
  try {
    // Without a source, an earlier backup would bring back entries that are long gone.
    await rm(backup, { force: true });
    await copyFile(source, backup);
    log.debug('[Reflection:memory] Backup created', { target, backup });
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return;
    log.warn('[Reflection:memory] Failed to create backup', { target, error: errorMessage(error) });
  }
}

/** Removes deleted entries from the backups, from which they would otherwise come back. It never throws. */
export async function removeFromBackups(
  agentName: string,
  entries: readonly string[],
): Promise<void> {
  const identity = new AwarenessIdentityContext();
  try {
    for (const target of targets) {
      const backup = getBackupPath(agentName, target);
      const saved = splitEntries((await readEditedTextFile(backup)) ?? '');
      const kept = saved.filter((entry) => !entries.includes(entry));
      if (kept.length < saved.length) await writeAwarenessFile(backup, joinEntries(kept), identity);
    }
  } catch (error) {
    log.warn('[Reflection:memory] Failed to update a backup', { error: errorMessage(error) });
  }
}

export async function removeBackups(agentName: string): Promise<void> {
  for (const target of targets) await rm(getBackupPath(agentName, target), { force: true });
}

/** Undoes a reflection's own changes. Entries that others have added or removed meanwhile stay as they are. */
export async function undoReflection(
  agentName: string,
  before: CoreEntries,
  after: CoreEntries,
): Promise<void> {
  const store = MemoryStore.getInstance(agentName);
  for (const target of targets) {
    await store.replaceEntries(target, (current) => [
      ...before[target].filter(
        (entry) => current.includes(entry) || !after[target].includes(entry),
      ),
      ...current.filter(
        (entry) => !before[target].includes(entry) && !after[target].includes(entry),
      ),
    ]);
  }
}

/** Brings back the entries that a reflection had removed when the application was killed. */
export async function recoverFromBackups(agentName: string): Promise<void> {
  const store = MemoryStore.getInstance(agentName);
  await store.loadFromDisk();
  const known = new Set(
    targets.flatMap((target) => store.getEntries(target)).map(normalizeMemoryEntryForDedup),
  );
  for (const target of targets) {
    const text = (await readEditedTextFile(getBackupPath(agentName, target))) ?? '';
    const missing = splitEntries(text).filter(
      (entry) => !known.has(normalizeMemoryEntryForDedup(entry)),
    );
    if (missing.length === 0) continue;
    await store.replaceEntries(target, (current) => [...current, ...missing]);
    log.warn('Recovered entries of an interrupted reflection', { target, count: missing.length });
  }
}

function getBackupPath(agentName: string, target: MemoryTarget): string {
  return path.join(
    getLocalMemoryDirectory(agentName),
    `.${memoryFileNames[target]}.reflection-bak`,
  );
}
