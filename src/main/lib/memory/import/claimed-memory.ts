import { mkdir, readdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { pathExists } from '#main/lib/system/path-exists.ts';
import { placeUnderFreeName } from '#main/lib/system/place-new-file.ts';
import { errorMessage } from '#shared/errors.ts';
import { isMemoryFileName } from '#shared/memory/memory-files.ts';
import { readMemoryDocument, saveMemoryDocument } from '../awareness-files/memory-documents.ts';
import { getAwarenessDir, getLocalMemoryDirectory } from '../store/awareness-paths.ts';
import { resolveEditableAwarenessFile } from '../store/file-paths.ts';
import { isUnmodifiedAwarenessPlaceholder } from '../store/seeds.ts';
import { updateDailyNote } from '../tools/daily-notes.ts';
import { listMemoryItems, type MemoryFolder, readMemoryItem } from './memory-folder.ts';
import { replaceMemoryFiles } from './replace-memory.ts';

const log = createCategoryLogger('Memory');

/** Holds what an agent remembered on this computer before the identity had a memory of its own. */
export const CLAIMED_MEMORY_DIRECTORY = '.claimed-memory';

/**
 * Adds the memory that a migration has left beside the agent's own. Entries that are there already are not doubled, so this
 * can be interrupted and repeated. What does not fit stays where it is.
 */
export async function adoptClaimedMemory(): Promise<void> {
  const own = getAwarenessDir();
  // The copy has the second name if the agent's own memory was created while the migration was running.
  for (const root of [path.join(own, CLAIMED_MEMORY_DIRECTORY), `${own} (2)`]) {
    if (!(await pathExists(root))) continue;
    await adopt({ root, hasEntries: true, hasPersona: true }).catch((error: unknown) => {
      log.warn('Failed to read earlier memory', { error: errorMessage(error) });
    });
  }
}

async function adopt(folder: MemoryFolder): Promise<void> {
  let isComplete = true;
  for (const item of await listMemoryItems(folder)) {
    const { fileName, files } = item;
    try {
      await addFile(fileName, await readMemoryItem(item, folder));
      // What the user deletes must not come back with the next attempt to add the rest.
      for (const file of files) await rm(file, { force: true });
    } catch (error) {
      isComplete = false;
      log.warn('Failed to add earlier memory', { fileName, error: errorMessage(error) });
    }
  }
  if (!isComplete) return;
  await moveOtherFiles(folder.root);
  await rm(folder.root, { recursive: true, force: true });
}

/** Moves what cannot be merged, such as a note that has no date, to its place in the agent's folder. */
async function moveOtherFiles(root: string): Promise<void> {
  for (const entry of await readdir(root, { recursive: true, withFileTypes: true })) {
    const file = path.join(entry.parentPath, entry.name);
    const name = path.relative(root, file);
    // Hidden files are the application's own records about the files beside them.
    if (entry.isDirectory() || /(?:^|[/\\])\./.test(name)) continue;
    const { resolved, relative } = resolveEditableAwarenessFile(
      name,
      getAwarenessDir(),
      getLocalMemoryDirectory(),
    );
    // The rest of these has been merged, and the agent's own instructions win.
    if (isMemoryFileName(relative) && (await pathExists(resolved))) continue;
    await mkdir(path.dirname(resolved), { recursive: true, mode: 0o700 });
    await placeUnderFreeName(file, resolved);
    await rm(file, { force: true });
  }
}

async function addFile(fileName: string, text: string): Promise<void> {
  if (fileName.startsWith('memory/')) {
    await updateDailyNote(path.basename(fileName, '.md'), (notes) => addNotes(notes, text));
    return;
  }
  if (fileName === 'SOUL.md') {
    const persona = await readMemoryDocument(fileName);
    const digest = sha256Hex(persona.content);
    const isInitial = await isUnmodifiedAwarenessPlaceholder(getAwarenessDir(), fileName, digest);
    if (isInitial) await saveMemoryDocument({ ...persona, content: text });
    return;
  }
  const kept = { keepExisting: true, backupConfirmed: true };
  const { errors } = await replaceMemoryFiles(new Map([[fileName, text]]), '', kept);
  if (errors[0]) throw new Error(errors[0].reason);
}

function addNotes(notes: string, earlier: string): string {
  if (notes.includes(earlier.trim())) return notes;
  return notes.trim() === '' ? earlier : `${earlier.trimEnd()}\n\n${notes}`;
}
