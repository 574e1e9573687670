import { constants } from 'node:fs';
import { lstat, open } from 'node:fs/promises';
import path from 'node:path';
import type { ChatWorkspaces } from '#main/lib/data/workspaces/chat-workspaces.ts';
import { isImageTooLarge } from '#platform/agent-sdk/model/model-image.ts';
import { hasErrorCode } from '#shared/errors.ts';

export type ManagedUploads = Pick<
  ChatWorkspaces,
  'resolveManagedAttachmentSource' | 'resolveReadableChatUploadSource'
>;

/** Reads an image from a task's uploads. The agent can write there, so links that lead outside are refused. */
export async function readManagedImage(
  file: string,
  { uploads, signal }: { uploads: ManagedUploads; signal?: AbortSignal },
): Promise<Buffer> {
  signal?.throwIfAborted();
  const absolute = path.resolve(file);
  const source = uploads.resolveManagedAttachmentSource(absolute);
  if (!source) throw new Error('Unmanaged image attachment path');
  for (const directory of [path.dirname(source.uploadsDirectory), source.uploadsDirectory]) {
    if (!(await lstat(directory)).isDirectory()) throw new Error('Image source directory changed');
  }
  const { filePath } = await uploads
    .resolveReadableChatUploadSource(absolute, source.chatId)
    .catch((cause: unknown) => {
      if (!hasErrorCode(cause, 'FILE_ACCESS_DENIED')) throw cause;
      throw new Error('Image attachment escapes uploads directory', { cause });
    });
  // The file may have been replaced by a link since its real path was checked.
  return readImageFile(filePath, constants.O_NOFOLLOW);
}

/** Reads a regular file, unless it is too large to be sent to a model. */
export async function readImageFile(file: string, flags = 0): Promise<Buffer> {
  // Without O_NONBLOCK, opening a named pipe would block forever.
  const handle = await open(file, constants.O_RDONLY | constants.O_NONBLOCK | flags);
  try {
    const stats = await handle.stat();
    if (!stats.isFile()) throw new Error('The image is not a regular file');
    if (isImageTooLarge(stats.size)) throw new Error('The image is too large');
    return await handle.readFile();
  } finally {
    await handle.close();
  }
}
