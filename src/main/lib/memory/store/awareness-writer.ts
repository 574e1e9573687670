import { mkdir, realpath } from 'node:fs/promises';
import path from 'node:path';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { getAwarenessRootDir } from './awareness-paths.ts';
import type { AwarenessIdentityContext } from './identity-context.ts';
import { assertLegacyMemoryWritable } from './legacy-sources.ts';

type OnTarget = (target: string) => void;

/**
 * Replaces a memory file atomically. Throws if the identity has changed, if the file is outside the identity's
 * memory, or if a link leads out of it. `onTarget` is told the real path before anything is written.
 */
export async function writeAwarenessFile(
  file: string,
  content: string,
  identity: AwarenessIdentityContext,
  onTarget?: OnTarget,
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
  const target = onTarget ? path.join(realParent, path.basename(absolute)) : absolute;
  onTarget?.(target);
  await commitAwarenessFile(target, realParent, content, identity);
}

/** Replaces the file unless the identity or the file's directory changes while the content is written. */
export async function commitAwarenessFile(
  target: string,
  realParent: string,
  content: string,
  identity: AwarenessIdentityContext,
): Promise<void> {
  await writeFileAtomic(path.join(realParent, path.basename(target)), content, {
    temporaryPrefix: '.mem_',
    beforePublish: () => identity.assertCurrent(),
  });
}
