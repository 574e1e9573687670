import type { Attachment } from '#renderer/platform/composer/draft.ts';
import { pathOfFile } from '#renderer/platform/desktop/local-file.ts';

const maxTaskFiles = 20;

/** Adds dropped files to those of a new task, each once. Throws if one is not on this computer, or if there are too many. */
export async function validateTaskFileDrop(
  files: readonly File[],
  known: readonly Attachment[] = [],
): Promise<readonly Attachment[]> {
  if (files.length === 0 || files.length > maxTaskFiles) throw new Error(wrongNumber);
  const attachments = new Map(known.map((attachment) => [attachment.path, attachment]));
  const paths = await Promise.all(files.map(pathOfFile));
  for (const [index, path] of paths.entries()) {
    if (!path) throw new Error('Task drop requires a local file');
    const { name, type: mediaType, size } = files[index]!;
    const id = crypto.randomUUID();
    const attachment = { id, name, mediaType, size, path, isOwnFile: true };
    if (!attachments.has(path)) attachments.set(path, attachment);
  }
  if (attachments.size > maxTaskFiles) throw new Error(wrongNumber);
  return [...attachments.values()];
}

const wrongNumber = 'A task requires between 1 and 20 local files';
