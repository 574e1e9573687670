import {
  lstat as lstatWithCallback,
  stat as statWithCallback,
  type Dirent,
  type Stats,
} from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import path from 'node:path';
import { toolFolders } from '../../skills/skill-directories.ts';
import { skillDocumentName } from '../../skills/skill-document.ts';
import { isMissingPathError } from '../runtime-paths.ts';
import { readSkillDefinitionStamp, type SkillStamp } from './skill-stamps.ts';

export type SourceKind = 'skill' | 'plugin';

export interface SourceDirectory {
  path: string;
  /** A directory named "skills" holds skills, and the others hold plugins. */
  kind: SourceKind;
}

export interface RootIdentity {
  device: bigint;
  inode: bigint;
}

/** Describes all sources as they are on disk. Equal fingerprints mean equal content. */
export interface SourceCatalogState {
  rootIdentity: RootIdentity;
  fingerprintsByKind: Record<SourceKind, string>;
  /** The paths of all skills and plugins. */
  runtimeEntryKeys: ReadonlySet<string>;
  /** False if a source changes while it is read, or cannot be read. */
  cacheReusable: boolean;
  skillStamps: ReadonlyMap<string, SkillStamp>;
}

interface DirectoryCatalog {
  fingerprint: unknown;
  entryKeys: string[];
  isReusable: boolean;
  stamps: (readonly [string, SkillStamp])[];
}

export async function readSourceCatalogState(
  root: string,
  directories: readonly SourceDirectory[],
  knownStamps: ReadonlyMap<string, SkillStamp>,
): Promise<SourceCatalogState> {
  const [rootIdentity, catalogs] = await Promise.all([
    readRootIdentity(root),
    Promise.all(directories.map((directory) => readDirectoryCatalog(directory, knownStamps))),
  ]);
  const fingerprintOf = (kind: SourceKind): string =>
    JSON.stringify(
      directories.flatMap((directory, index) =>
        directory.kind === kind ? [[directory.path, catalogs[index]!.fingerprint]] : [],
      ),
    );
  return {
    rootIdentity,
    fingerprintsByKind: { skill: fingerprintOf('skill'), plugin: fingerprintOf('plugin') },
    runtimeEntryKeys: new Set(catalogs.flatMap(({ entryKeys }) => entryKeys)),
    cacheReusable: catalogs.every(({ isReusable }) => isReusable),
    skillStamps: new Map(catalogs.flatMap(({ stamps }) => stamps)),
  };
}

export async function readRootIdentity(root: string): Promise<RootIdentity> {
  const { dev: device, ino: inode } = await lstat(root, { bigint: true });
  return { device, inode };
}

/** Returns the stamp of a skill's document, or undefined if the skill has none. */
export async function readSkillStamp(
  descriptorPath: string,
  options: { known?: SkillStamp; force?: boolean } = {},
): Promise<SkillStamp | undefined> {
  try {
    const [file, directory] = await Promise.all([
      examine(descriptorPath),
      examine(path.dirname(descriptorPath), true),
    ]);
    if (!file.isFile() || !directory.isDirectory()) return undefined;
    return await readSkillDefinitionStamp(descriptorPath, file, directory, options);
  } catch (error) {
    if (isMissingPathError(error)) return undefined;
    throw error;
  }
}

async function readDirectoryCatalog(
  directory: SourceDirectory,
  knownStamps: ReadonlyMap<string, SkillStamp>,
): Promise<DirectoryCatalog> {
  try {
    return directory.kind === 'skill'
      ? await readSkillCatalog(directory.path, knownStamps)
      : await readPluginCatalog(directory.path);
  } catch (error) {
    const isReusable = isMissingPathError(error);
    return { fingerprint: null, entryKeys: [], isReusable, stamps: [] };
  }
}

async function readSkillCatalog(
  directory: string,
  knownStamps: ReadonlyMap<string, SkillStamp>,
): Promise<DirectoryCatalog> {
  const folders = (await listEntries(directory)).filter((entry) => !entry.isFile());
  const entries = await Promise.all(
    folders.map(async ({ name }) => {
      const file = path.join(directory, name, skillDocumentName);
      return { name, file, stamp: await readSkillStamp(file, { known: knownStamps.get(file) }) };
    }),
  );
  return {
    fingerprint: entries.map(({ name, stamp }) => [name, stamp?.effective ?? null]),
    entryKeys: entries.map(({ name }) => path.join(directory, name)),
    isReusable: true,
    stamps: entries.flatMap(({ file, stamp }) => (stamp ? [[file, stamp] as const] : [])),
  };
}

async function readPluginCatalog(directory: string): Promise<DirectoryCatalog> {
  const fingerprint: unknown[] = [];
  const entryKeys: string[] = [];
  const visit = async (current: string): Promise<void> => {
    const isRoot = current === directory;
    const names = (await listEntries(current)).map(({ name }) => name);
    const found = await Promise.all(
      names.map(async (name) => {
        const file = path.join(current, name);
        // A whole plugin may be a link, which may be broken.
        return (isRoot && (await examine(file, true).catch(() => undefined))) || examine(file);
      }),
    );
    for (const [index, name] of names.entries()) {
      const file = path.join(current, name);
      const entry = found[index]!;
      const { ino, mode, size, mtimeMs, ctimeMs } = entry;
      fingerprint.push([path.relative(directory, file), ino, mode, size, mtimeMs, ctimeMs]);
      if (isRoot && entry.isDirectory()) entryKeys.push(file);
      if (entry.isDirectory() && !toolFolders.has(name)) await visit(file);
    }
  };
  await visit(directory);
  return { fingerprint, entryKeys, isReusable: true, stamps: [] };
}

async function listEntries(directory: string): Promise<Dirent[]> {
  const entries = await readdir(directory, { withFileTypes: true });
  return entries.toSorted((a, b) => (a.name < b.name ? -1 : 1));
}

/** Uses callbacks, because the promises of `fs` take several times as long for hundreds of files. */
function examine(file: string, followLink = false): Promise<Stats> {
  const read = followLink ? statWithCallback : lstatWithCallback;
  return new Promise((resolve, reject) => {
    read(file, (error, found) => (error ? reject(error) : resolve(found)));
  });
}
