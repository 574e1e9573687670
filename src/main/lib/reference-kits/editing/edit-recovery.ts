import { lstat, mkdir, readdir, rm } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import {
  inspectContainedDirectory,
  inspectContainedFile,
  readContainedFile,
} from '#main/lib/system/contained-files.ts';
import { errorCode, errorName, hasErrorCode } from '#shared/errors.ts';
import { referenceKitNameSchema } from '#shared/reference-kits/records.ts';
import { parseJson } from '#shared/json.ts';
import { assetPath } from '../asset-paths.ts';
import { readReferenceKitDocument } from '../document.ts';
import { log } from '../errors.ts';
import {
  REFERENCE_KIT_DETAIL_MAX_RESPONSE_BYTES,
  REFERENCE_KIT_DOCUMENT_FILENAME,
  type ReferenceKitFrontmatter,
} from '../types.ts';

// A changed kit first gets its new files, then its new document, and loses the old files last. The document alone decides
// which files belong to the kit, so a kill leaves the old or the new kit and a few files too many. The journal names them.

const RECOVERY_DIRECTORY = '.edit-recovery';
const journalName = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}\.json$/;
const maxJournalBytes = 1024 * 1024;

const journalSchema = z.object({
  name: referenceKitNameSchema,
  /** Set once the new document is in place. */
  committed: z.boolean(),
  /** The files that the edit adds or removes. */
  files: z.array(z.string()),
});

export type EditJournal = z.infer<typeof journalSchema>;

/** Stores the journal of the edit `id`, which is a UUID, or replaces it. */
export async function writeJournal(root: string, id: string, journal: EditJournal): Promise<void> {
  await mkdir(path.join(root, RECOVERY_DIRECTORY), { recursive: true });
  const directory = await inspectContainedDirectory(root, RECOVERY_DIRECTORY);
  await writeFileAtomic(path.join(directory, `${id}.json`), JSON.stringify(journal));
}

/**
 * Removes what interrupted edits have left in the kits. `first` is true for the first call in this process, when unfinished
 * writes of an earlier one may be there too. It never throws.
 */
export async function recoverEditFiles(root: string, first: boolean): Promise<void> {
  const names = await listRecoveryFiles(root, 'Reference kit edit recovery skipped');
  for (const name of names) {
    try {
      if (journalName.test(name)) await recoverJournal(root, name);
      else if (first && name.endsWith('.tmp')) await removeRecord(root, name);
    } catch (error) {
      const details = { errorName: errorName(error) };
      log.warn('Reference kit edit recovery entry skipped', details);
    }
  }
}

/** Removes the journals of a kit's finished edits. It never throws. */
export async function discardCommittedEditRecords(root: string, name: string): Promise<void> {
  const files = await listRecoveryFiles(root, 'Reference kit edit records not discarded');
  for (const file of files.filter((each) => journalName.test(each))) {
    try {
      const journal = await readJournal(root, file);
      if (journal.name === name && journal.committed) await removeRecord(root, file);
    } catch (error) {
      log.warn('Reference kit edit record skipped', { errorName: errorName(error) });
    }
  }
}

/** Removes those of the files that the kit's document does not name. A kit that cannot be read keeps all. */
export async function removeUnusedFiles(
  directory: string,
  files: readonly string[],
): Promise<void> {
  const raw = await readContainedFile(
    directory,
    REFERENCE_KIT_DOCUMENT_FILENAME,
    REFERENCE_KIT_DETAIL_MAX_RESPONSE_BYTES,
  );
  const { frontmatter } = readReferenceKitDocument(raw.toString(), path.basename(directory));
  const used = new Set(listKitFiles(frontmatter));
  for (const file of files) {
    if (used.has(file) || assetPath(file) !== file) continue;
    try {
      await rm((await inspectContainedFile(directory, file)).absolute);
    } catch (error) {
      if (!hasErrorCode(error, 'not_found')) throw error;
    }
  }
}

/** Returns the paths of all files that a kit's document names. */
export function listKitFiles({ ext }: Pick<ReferenceKitFrontmatter, 'ext'>): string[] {
  const covers = (ext.covers ?? []).flatMap((cover) => [cover.path, cover.thumbnail_path]);
  const resources = ext.resources.flatMap((resource) => [
    resource.path,
    'cover_path' in resource ? resource.cover_path : null,
  ]);
  return [...resources, ...covers].filter((file) => typeof file === 'string');
}

async function recoverJournal(root: string, file: string): Promise<void> {
  const { name, files } = await readJournal(root, file);
  try {
    await removeUnusedFiles(await inspectContainedDirectory(root, name), files);
  } catch (error) {
    // The user has deleted the kit since.
    if (!hasErrorCode(error, 'not_found')) throw error;
  }
  await removeRecord(root, file);
}

async function readJournal(root: string, file: string): Promise<EditJournal> {
  const directory = await inspectContainedDirectory(root, RECOVERY_DIRECTORY);
  const content = await readContainedFile(directory, file, maxJournalBytes);
  return journalSchema.parse(parseJson(content.toString()));
}

function removeRecord(root: string, file: string): Promise<void> {
  return rm(path.join(root, RECOVERY_DIRECTORY, file), { force: true });
}

async function listRecoveryFiles(root: string, message: string): Promise<string[]> {
  const directory = path.join(root, RECOVERY_DIRECTORY);
  try {
    if ((await lstat(directory)).isDirectory()) return await readdir(directory);
    log.warn(message, { reason: 'not_directory' });
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') log.warn(message, { errorName: errorName(error) });
  }
  return [];
}
