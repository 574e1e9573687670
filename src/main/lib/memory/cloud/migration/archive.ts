import { randomUUID } from 'node:crypto';
import { mkdir, readFile, rm } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import type { Lease } from '#main/lib/system/lease.ts';
import { parseJson } from '#shared/json.ts';
import { CloudMemoryMigrationIssue } from '../errors.ts';
import { isSoleFile, statIfExists } from '../replica/account-root.ts';
import { removeMemoryFiles } from '../replica/projected-files.ts';
import {
  decodeStrictly,
  type MigrationInput,
  migrationDigest,
  migrationInputSchema,
  personaFile,
} from './local-source.ts';

const manifestSchema = z.object({
  sourceDirectory: z.string().refine((directory) => path.isAbsolute(directory)),
  /** The digest of each file's text by its relative path. */
  files: z.record(z.string(), z.string()),
  outcome: z.enum(['migrated', 'cloud-selected']),
});
export type ArchiveManifest = z.infer<typeof manifestSchema>;

export const frozenInputSchema = z.object({
  sourceDirectory: z.string(),
  checksum: z.string(),
  source: migrationInputSchema,
});

const archiveName = 'migration-archive';

/** Returns the manifest of what was moved, or undefined if nothing was. Throws if the archive was changed. */
export async function readMigrationArchive(
  stateDirectory: string,
  allowedSourceDirectories: readonly string[],
): Promise<ArchiveManifest | undefined> {
  const archive = path.join(stateDirectory, archiveName);
  const stats = await statIfExists(archive);
  if (!stats) return undefined;
  if (!stats.isDirectory()) throw new CloudMemoryMigrationIssue('unsafe_archive_path');
  const manifest = manifestSchema.safeParse(
    parseJson((await readArchivedFile(archive, 'manifest.json')) ?? ''),
  ).data;
  if (!manifest) throw new CloudMemoryMigrationIssue('invalid_archive');
  const allowed = allowedSourceDirectories.map((directory) => path.resolve(directory));
  if (!allowed.includes(manifest.sourceDirectory)) {
    throw new CloudMemoryMigrationIssue('archive_source_mismatch');
  }
  for (const [name, digest] of Object.entries(manifest.files)) {
    const text = await readArchivedFile(archive, name);
    if (text === undefined || migrationDigest(text) !== digest) {
      throw new CloudMemoryMigrationIssue('invalid_archive');
    }
  }
  return manifest;
}

/** Writes the archive. It appears complete or not at all. */
export async function writeMigrationArchive(
  stateDirectory: string,
  { files }: MigrationInput,
  origin: Omit<ArchiveManifest, 'files'>,
  lease: Lease,
): Promise<ArchiveManifest> {
  const temporary = path.join(stateDirectory, `migration-${randomUUID()}.tmp`);
  const digests = Object.entries(files).map(([name, text]) => [name, migrationDigest(text)]);
  const manifest: ArchiveManifest = { ...origin, files: Object.fromEntries(digests) };
  try {
    await mkdir(path.join(temporary, 'memory'), { recursive: true, mode: 0o700 });
    for (const [name, text] of Object.entries(files)) {
      await lease.writeFile(path.join(temporary, name), text);
    }
    await lease.writeFile(path.join(temporary, 'manifest.json'), JSON.stringify(manifest));
    await lease.rename(temporary, path.join(stateDirectory, archiveName));
  } finally {
    await rm(temporary, { recursive: true, force: true });
  }
  return manifest;
}

/** Deletes everything but the persona from the archive. */
export async function clearMigrationArchive(
  stateDirectory: string,
  { files, ...origin }: ArchiveManifest,
  lease: Lease,
): Promise<ArchiveManifest> {
  const archive = path.join(stateDirectory, archiveName);
  const persona = Object.entries(files).filter(([name]) => name === personaFile);
  const manifest = { ...origin, files: Object.fromEntries(persona) };
  // The manifest comes first, because an archive without a file of its list counts as damaged.
  await lease.writeFile(path.join(archive, 'manifest.json'), JSON.stringify(manifest));
  await removeMemoryFiles(archive);
  return manifest;
}

export async function hasMigrationArchive(stateDirectory: string): Promise<boolean> {
  return (await statIfExists(path.join(stateDirectory, archiveName))) !== undefined;
}

async function readArchivedFile(archive: string, name: string): Promise<string | undefined> {
  if (!/^(?:memory\/)?[\w-]+\.(?:md|json)$/.test(name)) {
    throw new CloudMemoryMigrationIssue('unsafe_archive_path');
  }
  if (name.startsWith('memory/')) {
    const directory = await statIfExists(path.join(archive, 'memory'));
    if (directory && !directory.isDirectory()) {
      throw new CloudMemoryMigrationIssue('unsafe_archive_path');
    }
  }
  const file = path.join(archive, name);
  const stats = await statIfExists(file);
  if (!stats) return undefined;
  if (!isSoleFile(stats)) throw new CloudMemoryMigrationIssue('unsafe_archive_path');
  return decodeStrictly(await readFile(file), 'invalid_archive');
}
