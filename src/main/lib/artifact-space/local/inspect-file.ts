import { constants, type Stats } from 'node:fs';
import { access, realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import { assertIdentityFileAccess } from '#main/lib/data/workspaces/identity-file-access.ts';
import { categoryFor, extensionOf } from '#shared/artifact-space/categories.ts';
import type { ArtifactCategory } from '#shared/artifact-space/records.ts';
import { errorCode, hasErrorCode } from '#shared/errors.ts';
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

/** Device errors are not listed, so that a failing disk does not empty the index. */
const unavailableCodes = new Set(['ENOENT', 'ENOTDIR', 'EACCES', 'EPERM', 'ELOOP', 'ENAMETOOLONG']);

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
    if (
      hasErrorCode(error, 'IDENTITY_OWNER_MISMATCH') ||
      unavailableCodes.has(errorCode(error) ?? '')
    )
      return null;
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
