import { constants, type Stats } from 'node:fs';
import { access, realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import { assertIdentityFileAccess } from '#main/lib/data/workspaces/identity-file-access.ts';
import { categoryFor, extensionOf } from '#shared/artifact-space/categories.ts';
import type { ArtifactCategory } from '#shared/artifact-space/records.ts';
import { hasErrorCode } from '#shared/errors.ts';
import type { LocalArtifactHostContext } from './contexts.ts';

export interface InspectedFile {
  canonicalPath: string;
  name: string;
  searchName: string;
  extension: string;
  category: ArtifactCategory;
  mimeType: string;
  size: number;
  updatedAt: number;
  contentRevision: string;
}

/** Returns the facts of a file, or null if it is missing, unreadable or another identity's. */
export async function inspectLocalArtifactFile(
  file: string,
  context: LocalArtifactHostContext,
): Promise<InspectedFile | null> {
  context.assertCurrent();
  if (!path.isAbsolute(file) || file.includes('\0')) return null;
  try {
    const canonicalPath = await realpath(file);
    context.run(() => assertIdentityFileAccess(canonicalPath, 'local-artifact'));
    await access(canonicalPath, constants.R_OK);
    const stats = await stat(canonicalPath);
    const name = path.basename(canonicalPath);
    const mimeType = await guessMimeType(name);
    context.assertCurrent();
    if (!stats.isFile()) return null;
    return {
      canonicalPath,
      name,
      searchName: toSearchText(name),
      extension: extensionOf(name),
      category: categoryFor(name, mimeType),
      mimeType,
      size: stats.size,
      updatedAt: Math.floor(stats.mtimeMs),
      contentRevision: fileRevision(stats),
    };
  } catch (error) {
    context.assertCurrent();
    // One file on a lost drive must not keep all others out of the index. It returns with its drive.
    const isUnreadable = error instanceof Error && 'syscall' in error;
    if (isUnreadable || hasErrorCode(error, 'IDENTITY_OWNER_MISMATCH')) return null;
    throw error;
  }
}

/** Has the same form for a name and for the part of it that is searched: macOS stores accents apart from their letters. */
export function toSearchText(text: string): string {
  return text.normalize().toLowerCase();
}

export function fileRevision({ ino, size, mtimeMs, ctimeMs }: Stats): string {
  return [ino, size, mtimeMs, ctimeMs].join(':');
}

export async function guessMimeType(name: string): Promise<string> {
  // Loaded on demand because its table is large.
  const { default: mimeTypes } = await import('mime-types');
  return mimeTypes.lookup(name) || 'application/octet-stream';
}
