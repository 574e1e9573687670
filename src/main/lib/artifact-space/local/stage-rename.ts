import { link, lstat, unlink } from 'node:fs/promises';
import path from 'node:path';

/** Prepares a rename with a hard link, so that the file has a name at every moment. An existing name is refused. */
export async function stageLocalFileRename(
  currentPath: string,
  newPath: string,
  assertCurrent: () => void,
) {
  if (path.dirname(path.resolve(currentPath)) !== path.dirname(path.resolve(newPath)))
    throw new Error('Local file rename must stay in the same directory');
  assertCurrent();
  const original = await statIfPresent(currentPath);
  if (!original?.isFile()) throw new Error('Local file is unavailable');
  await link(currentPath, newPath);
  let isOldNameRemoved = false;

  const assertSameFile = async (name: string): Promise<void> => {
    const stats = await statIfPresent(name);
    if (!stats?.isFile() || stats.dev !== original.dev || stats.ino !== original.ino)
      throw new Error('Local file changed during rename');
  };
  const verify = async (): Promise<void> => {
    assertCurrent();
    await Promise.all([currentPath, newPath].map(assertSameFile));
  };
  const rollback = async (): Promise<void> => {
    await assertSameFile(newPath);
    if (isOldNameRemoved) await link(newPath, currentPath);
    isOldNameRemoved = false;
    // If the old name is gone or names another file by now, the new one is all that is left.
    await assertSameFile(currentPath);
    await unlink(newPath);
  };
  const commit = async (onCommitted: () => void | Promise<void>): Promise<void> => {
    await verify();
    await unlink(currentPath);
    isOldNameRemoved = true;
    await onCommitted();
  };

  try {
    await verify();
  } catch (error) {
    await rollback();
    throw error;
  }
  return { rollback, commit };
}

function statIfPresent(file: string) {
  return lstat(file, { bigint: true }).catch(() => undefined);
}
