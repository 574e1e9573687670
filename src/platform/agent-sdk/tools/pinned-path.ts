import { constants } from 'node:fs';
import { open, readlink } from 'node:fs/promises';
import { ToolError } from './tool.ts';

export const movedPathMessage =
  'The path leads somewhere else by now, so nothing was done. Look again';

/**
 * Runs `work` with a path that keeps naming what lies at the real path now. Otherwise a command in the background
 * could swap a part of the path for a link after it was checked. Only Linux offers such a path.
 */
export async function withPinnedPath<Result>(
  realPath: string,
  work: (pinned: string) => Promise<Result>,
): Promise<Result> {
  if (process.platform !== 'linux') return work(realPath);
  // Opening a pipe must not wait for its writer.
  const handle = await open(realPath, constants.O_RDONLY | constants.O_NONBLOCK);
  try {
    const pinned = `/proc/self/fd/${handle.fd}`;
    if ((await readlink(pinned)) !== realPath) throw new ToolError(movedPathMessage);
    return await work(pinned);
  } catch (error) {
    // The agent knows the file by its real path.
    if (error instanceof Error)
      error.message = error.message.replaceAll(`/proc/self/fd/${handle.fd}`, realPath);
    throw error;
  } finally {
    await handle.close();
  }
}
