import { lstat, mkdir } from 'node:fs/promises';
import path from 'node:path';
import { errorCode } from '#shared/errors.ts';
import { identityHash } from './path-layout.ts';

function identityRemotePreviewCacheSegments(identityKey: string): string[] {
  return ['identities', identityHash(identityKey)];
}

/**
 * Returns an identity's remote preview cache directory below `root`, and creates it if `create` is set.
 * Throws if a level is not a real directory, because a link could lead into another identity's cache.
 */
export async function verifyIdentityRemotePreviewCacheDirectory(
  root: string,
  identity: { identityKey: string },
  create = false,
): Promise<string> {
  let directory = root;
  for (const segment of identityRemotePreviewCacheSegments(identity.identityKey)) {
    directory = path.join(directory, segment);
    if (create) await createIfMissing(directory);
    if (!(await lstat(directory)).isDirectory()) {
      throw new Error('Invalid identity remote preview cache directory');
    }
  }
  return directory;
}

async function createIfMissing(directory: string): Promise<void> {
  try {
    await mkdir(directory, { mode: 0o700 });
  } catch (error) {
    if (errorCode(error) !== 'EEXIST') throw error;
  }
}
