import { mkdir, realpath } from 'node:fs/promises';
import path from 'node:path';
import { isPathInside } from '#platform/system/path-inside.ts';
import { getAwarenessRootDir } from './awareness-paths.ts';
import type { AwarenessIdentityContext } from './identity-context.ts';
import { assertLegacyMemoryWritable } from './legacy-sources.ts';

/**
 * Replaces a memory file atomically. Throws if the identity has changed, if the file is outside the identity's
 * memory, or if a link leads out of it.
 */
export async function writeAwarenessFile(
  file: string,
  content: string,
  identity: AwarenessIdentityContext,
): Promise<void> {
  identity.assertCurrent();
  const absolute = path.resolve(file);
  assertLegacyMemoryWritable(absolute);
  const directory = path.dirname(absolute);
  let base = identity.scope ? getAwarenessRootDir() : directory;
  if (!absolute.startsWith(base + path.sep)) base = await realpath(base).catch(() => base);
  if (!absolute.startsWith(base + path.sep)) throw new Error('Path outside awareness directory');
  await mkdir(directory, { recursive: true, mode: 0o700 });
  const realParent = await realpath(directory);
  if (!isPathInside(await realpath(base), realParent)) {
    throw new Error('Symlink outside awareness directory');
  }
  await identity.writeFile(path.join(realParent, path.basename(absolute)), content);
}
