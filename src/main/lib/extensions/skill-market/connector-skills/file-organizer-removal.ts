import { rm, stat } from 'node:fs/promises';
import * as z from 'zod';
import type { JsonStateFile } from '#main/lib/system/json-state-file.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { skillFolderPath } from '../../skills/skill-directories.ts';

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

/** Removes a retired builtin skill, once. A failure is tried again at the next start. */
export async function removeFileOrganizerSkill({ state, managedRoot, log }: Deps): Promise<void> {
  try {
    if (Object.hasOwn(await state.read(), migrationKey)) {
      log.debug('File-organizer removal already completed, skipping');
      return;
    }
    log.info('Starting file-organizer skill removal migration');
    const directory = skillFolderPath(managedRoot, folderName);
    const isThere = (await stat(directory).catch(() => undefined)) !== undefined;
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
