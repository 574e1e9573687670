import { realpath } from 'node:fs/promises';
import path from 'node:path';
import { errorCode } from '#shared/errors.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { iterateBatchWork } from '../batch-processing/iteration.ts';
import {
  captureClaimLinkRecord,
  type ClaimLinkPolicy,
  type ClaimLinkRecord,
} from './claim-links.ts';
import { IdentityClaimError, unsafeSourceError } from './identity-claim-error.ts';
import { claimPathKey, isClaimPathWithin } from './path-key.ts';
import {
  claimFilesystemFailure,
  readClaimPhysicalStat,
  readDirectoryBounded,
} from './regular-file.ts';
import type { AssertCurrent } from './source-root.ts';

export interface ClaimSourceFile {
  readonly path: string;
  readonly type: 'file' | 'directory' | 'link';
  readonly executable: boolean;
  readonly size: number;
  readonly mtimeMs: number;
}

/** An entry of a tree that a claim copies. The name is relative to the tree's root. */
export interface ClaimedFile extends ClaimSourceFile {
  readonly name: string;
  readonly link?: ClaimLinkRecord;
}

const executableByOwner = 0o100;

/** Files that systems leave in folders by themselves. */
const ignoredNames = new Set(['.DS_Store', 'Thumbs.db', 'desktop.ini']);

export function isExecutable(type: ClaimSourceFile['type'], mode: number): boolean {
  return type === 'file' && (mode & executableByOwner) !== 0;
}

export function isIgnoredClaimEntryName(name: string): boolean {
  return ignoredNames.has(name);
}

/**
 * Lists what is below a directory: parents before their contents, and links without following them. Leaves out what cannot
 * be copied, such as sockets. `mayVanish` decides about entries that another program removes meanwhile.
 */
export async function* scanClaimSource(
  directory: string,
  assertCurrent: AssertCurrent,
  mayVanish: (file: string, error: unknown) => boolean = () => false,
): AsyncGenerator<ClaimSourceFile, void> {
  const entries = await readDirectoryBounded(directory, assertCurrent);
  for (const entry of entries.toSorted((a, b) => (a.name < b.name ? -1 : 1))) {
    const file = path.join(directory, entry.name);
    const isCopied = entry.isFile() || entry.isDirectory() || entry.isSymbolicLink();
    if (!isCopied || isIgnoredClaimEntryName(entry.name)) continue;
    try {
      const { mode, size, mtimeMs } = await readClaimPhysicalStat(file, assertCurrent);
      const type = entry.isFile() ? 'file' : entry.isDirectory() ? 'directory' : 'link';
      const executable = isExecutable(type, mode);
      yield Object.freeze({ path: file, type, executable, size, mtimeMs });
      if (type === 'directory') yield* scanClaimSource(file, assertCurrent, mayVanish);
    } catch (error) {
      if (!mayVanish(file, error)) throw error;
    }
  }
}

export interface SourceFileIndex {
  /** Returns the entries inside a root. Throws `CLAIM_SOURCE_INDEX_ROOT_UNKNOWN` for one that was not indexed. */
  under: (root: string) => readonly ClaimSourceFile[];
}

export function createSourceFileIndex(
  files: readonly ClaimSourceFile[],
  roots: readonly string[],
): SourceFileIndex {
  const byRoot = new Map(
    roots.map((root) => {
      const inside = files.filter((file) => isClaimPathWithin(root, file.path));
      return [claimPathKey(root), Object.freeze(inside)];
    }),
  );
  return {
    under(root) {
      const found = byRoot.get(claimPathKey(root));
      if (!found) throw new IdentityClaimError('CLAIM_SOURCE_INDEX_ROOT_UNKNOWN');
      return found;
    },
  };
}

interface ListOptions {
  sourceFiles: SourceFileIndex;
  sourceRoot: string;
  targetRoot: string;
  assertCurrent: AssertCurrent;
  includeDirectories?: boolean;
  /** Without one, a link is an error. */
  linkPolicy?: ClaimLinkPolicy;
}

/** Lists what a claim copies from a root, and decides what becomes of its links. */
export async function listClaimSourceFiles(options: ListOptions): Promise<ClaimedFile[]> {
  const { sourceFiles, sourceRoot, targetRoot, assertCurrent, linkPolicy } = options;
  const files: ClaimedFile[] = [];
  for await (const file of iterateBatchWork(sourceFiles.under(sourceRoot), assertCurrent)) {
    const name = path.relative(sourceRoot, file.path);
    if (name === '' || !isPathInside(sourceRoot, file.path)) {
      throw new IdentityClaimError('CLAIM_UNSAFE_PATH');
    }
    if (file.type === 'directory' && !options.includeDirectories) continue;
    if (file.type !== 'link') {
      files.push({ ...file, name });
      continue;
    }
    const destination = path.join(targetRoot, name);
    const link = await captureClaimLinkRecord(file.path, destination, linkPolicy, assertCurrent);
    if (!link) throw unsafeSourceError('CLAIM_SOURCE_UNSAFE', file.path);
    files.push({ ...file, name, link });
  }
  assertCurrent();
  return files;
}

/**
 * Describes a single file of the source. A link to a file stands for that file. Returns null for a missing file that is
 * optional.
 */
export async function readClaimSourceFileStat(
  file: string,
  assertCurrent: AssertCurrent,
  optional = false,
): Promise<ClaimSourceFile | null> {
  let isLink = false;
  try {
    isLink = (await readClaimPhysicalStat(file, assertCurrent)).isSymbolicLink();
    const real = isLink ? await realpath(file) : file;
    const found = await readClaimPhysicalStat(real, assertCurrent);
    if (!found.isFile()) {
      throw claimFilesystemFailure(new IdentityClaimError('CLAIM_UNSAFE_FILE'), file, found);
    }
    const { mode, size, mtimeMs } = found;
    const executable = isExecutable('file', mode);
    return Object.freeze({ path: real, type: 'file', executable, size, mtimeMs });
  } catch (error) {
    if (errorCode(error) !== 'ENOENT' || !optional) throw error;
    if (isLink) throw unsafeSourceError('CLAIM_SOURCE_LINK_BROKEN', file, 'realpath');
    return null;
  }
}
