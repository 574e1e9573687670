import { cp, lstat, mkdir, readdir, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import path from 'node:path';
import * as z from 'zod';
import { getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { JsonStateFile } from '#main/lib/system/json-state-file.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { templateNameSchema } from '#shared/slides-templates/records.ts';

const log = createCategoryLogger('SlidesTemplates');
const migrationKey = 'slides-templates';

const stateSchema = z.record(
  z.string(),
  z.object({ completedAt: z.string(), migratedItems: z.array(z.string()) }),
);

/** Returns the folder in which earlier versions kept the templates of all accounts. */
function getLegacyTemplatesRoot(): string {
  return path.join(homedir(), '.devizovev', 'slides-templates');
}

/** Copies the templates of earlier versions, once. Never rejects: a failure is tried again at the next start. */
export async function migrateLegacySlidesTemplates(
  legacyRoot = getLegacyTemplatesRoot(),
  targetRoot = getDevizovevPath('slides-templates'),
  stateFile = getDevizovevPath('growth-migrations.json'),
): Promise<void> {
  try {
    const state = new JsonStateFile({ file: stateFile, schema: stateSchema, initial: () => ({}) });
    if (Object.hasOwn(await state.read(), migrationKey)) {
      log.debug('Slides templates migration already completed, skipping');
      return;
    }
    const { migratedItems, failedItems } = await copyLegacySlidesTemplates(legacyRoot, targetRoot);
    const fields = { legacyRoot, targetRoot, migratedCount: migratedItems.length };
    if (failedItems.length > 0) {
      const message = 'Slides templates migration incomplete, will retry on next launch';
      log.warn(message, { ...fields, failedItems });
      return;
    }
    const record = { completedAt: new Date().toISOString(), migratedItems };
    await state.update((all) => ({ ...all, [migrationKey]: record }));
    log.info('Slides templates migration completed', fields);
  } catch (error) {
    log.error('Slides templates migration failed', { error: errorMessage(error) });
  }
}

async function copyLegacySlidesTemplates(legacyRoot: string, targetRoot: string) {
  const [migratedItems, failedItems]: [string[], string[]] = [[], []];
  if (path.resolve(legacyRoot) === path.resolve(targetRoot)) return { migratedItems, failedItems };
  const entries = await readdir(legacyRoot, { withFileTypes: true }).catch((error: unknown) => {
    if (errorCode(error) === 'ENOENT') return [];
    throw error;
  });
  for (const entry of entries) {
    const { name } = entry;
    if (!entry.isDirectory() || templateNameSchema.safeParse(name).data !== name) continue;
    const target = path.join(targetRoot, name);
    if (await lstat(target).catch(() => undefined)) continue;
    try {
      await mkdir(targetRoot, { recursive: true, mode: 0o700 });
      await copyDir(path.join(legacyRoot, name), target);
      migratedItems.push(name);
    } catch (error) {
      const message = `Failed to migrate slides template ${name}, cleaning up partial copy`;
      log.warn(message, { error: errorMessage(error) });
      await rm(target, { recursive: true, force: true }).catch((cause: unknown) =>
        log.error(`Failed to clean up partial slides template ${name}`, {
          error: errorMessage(cause),
        }),
      );
      failedItems.push(name);
    }
  }
  return { migratedItems, failedItems };
}

/** Leaves out links, because they may lead out of the template. */
function copyDir(source: string, target: string): Promise<void> {
  const filter = async (file: string): Promise<boolean> => !(await lstat(file)).isSymbolicLink();
  return cp(source, target, { recursive: true, filter });
}
