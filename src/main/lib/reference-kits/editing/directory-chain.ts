import { lstat, realpath } from 'node:fs/promises';
import path from 'node:path';
import { errorCode } from '#shared/errors.ts';
import { ReferenceKitEditError } from './errors.ts';

/**
 * Remembers which directories a path leads through. The returned function throws if one of them has been replaced since,
 * or if the path leads through a link.
 */
export async function captureDirectoryChain(directory: string): Promise<() => Promise<void>> {
  const start = path.resolve(directory);
  const chain = await Promise.all(
    ancestorsOf(start).map(async (folder) => ({ folder, identity: await identify(folder) })),
  );
  return async () => {
    for (const { folder, identity } of chain) {
      if (identity === undefined || (await identify(folder)) !== identity) {
        throw new ReferenceKitEditError('denied', {
          field: 'directory',
          message: 'Draft directory or its parent changed during preparation.',
        });
      }
    }
    if ((await realpath(start)) !== start) {
      throw new ReferenceKitEditError('denied', {
        field: 'directory',
        message: 'Draft directory resolves through a link.',
      });
    }
  };
}

function ancestorsOf(directory: string): string[] {
  const parent = path.dirname(directory);
  return parent === directory ? [directory] : [directory, ...ancestorsOf(parent)];
}

/** Returns undefined for anything but a directory, such as a link to one. */
async function identify(folder: string): Promise<string | undefined> {
  try {
    const found = await lstat(folder, { bigint: true });
    return found.isDirectory() ? `${found.dev}:${found.ino}` : undefined;
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}
