import { lstat, mkdir, readdir, readFile, realpath, rm, rmdir } from 'node:fs/promises';
import path from 'node:path';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { errorCode, errorName } from '#shared/errors.ts';
import { log } from '../errors.ts';

// Drafts lie in the folders of tasks. The kits' folder records where, because a draft can outlive the application.

const RECORD_DIRECTORY = '.edit-drafts';
const draftsDirectory = '.reference-kit-drafts';

/** Creates the folder for the draft of an edit, whose id is a UUID, in the folder of a task. */
export async function createDraftDirectory(
  root: string,
  editId: string,
  workspace: string,
): Promise<string> {
  const directory = path.join(await realpath(workspace), draftsDirectory, editId);
  await mkdir(path.join(root, RECORD_DIRECTORY), { recursive: true, mode: 0o700 });
  await writeFileAtomic(path.join(root, RECORD_DIRECTORY, editId), directory);
  await mkdir(directory, { recursive: true, mode: 0o700 });
  return directory;
}

/** Removes the draft of an edit, unless something else has taken its place. It never throws. */
export async function removeDraft(root: string, editId: string): Promise<void> {
  const record = path.join(root, RECORD_DIRECTORY, editId);
  try {
    const directory = await readFile(record, 'utf8');
    if (await isDraft(directory, editId)) {
      await rm(directory, { recursive: true, force: true });
      // Other drafts of the task keep the folder.
      await rmdir(path.dirname(directory)).catch(() => {});
    }
    await rm(record);
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return;
    log.warn('Failed to remove the draft of a reference kit', { errorName: errorName(error) });
  }
}

/** Removes the drafts of all edits that have ended without it. */
export async function removeAbandonedDrafts(
  root: string,
  isOpen: (editId: string) => boolean,
): Promise<void> {
  const editIds = await readdir(path.join(root, RECORD_DIRECTORY)).catch(() => []);
  for (const editId of editIds) if (!isOpen(editId)) await removeDraft(root, editId);
}

async function isDraft(directory: string, editId: string): Promise<boolean> {
  if (!directory.endsWith(path.join(path.sep, draftsDirectory, editId))) return false;
  try {
    return (await lstat(directory)).isDirectory() && (await realpath(directory)) === directory;
  } catch {
    return false;
  }
}
