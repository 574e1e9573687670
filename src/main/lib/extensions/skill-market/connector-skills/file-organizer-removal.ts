import { rm, stat } from 'node:fs/promises';
import * as z from 'zod';
import { pathExists } from '#main/lib/system/path-exists.ts';
import type { JsonStateFile } from '#main/lib/system/json-state-file.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { skillFolderPath } from '../../skills/skill-directories.ts';
import { readNamedSkillMd, skillDocumentPath } from '../../skills/skill-document.ts';

export const migrationStateSchema = z.record(
  z.string(),
  z.object({ completedAt: z.string(), migratedItems: z.array(z.string()) }),
);

interface Deps {
  state: Pick<JsonStateFile<z.infer<typeof migrationStateSchema>>, 'read' | 'update'>;
  managedRoot: string;
  log: CategoryLogger;
}

const migrationKey = 'remove-file-organizer-skill';
const folderName = 'file-organizer';

/**
 * Removes a retired builtin skill, once. A user's own skill of that name stays. A failure is tried again at the next
 * start.
 */
export async function removeFileOrganizerSkill({ state, managedRoot, log }: Deps): Promise<void> {
  try {
    if (Object.hasOwn(await state.read(), migrationKey)) {
      log.debug('File-organizer removal already completed, skipping');
      return;
    }
    log.info('Starting file-organizer skill removal migration');
    const directory = skillFolderPath(managedRoot, folderName);
    const isThere =
      (await stat(directory).catch(() => undefined)) !== undefined && !(await isOfUser(directory));
    if (isThere) await rm(directory, { recursive: true });
    const migratedItems = isThere ? [folderName] : [];
    const record = { completedAt: new Date().toISOString(), migratedItems };
    await state.update((all) => ({ ...all, [migrationKey]: record }));
    if (isThere) log.info('Successfully removed file-organizer skill');
    else log.info('File-organizer skill not found, nothing to remove');
  } catch (error) {
    const failure = 'Failed to remove file-organizer skill, will retry on next startup';
    log.warn(failure, { error: errorMessage(error) });
  }
}

/** Earlier versions kept the users' skills in the same place. */
async function isOfUser(directory: string): Promise<boolean> {
  const file = skillDocumentPath(directory);
  if (!(await pathExists(file))) return false;
  const document = await readNamedSkillMd(file);
  if (!document) return true;
  const { installSource = 'builtin', installMethod = 'builtin' } = document.header;
  return installSource !== 'builtin' || installMethod !== 'builtin';
}
