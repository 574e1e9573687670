import { readdir, rm } from 'node:fs/promises';
import path from 'node:path';

const maxAttachments = 256;

/** Returns the ids of a draft's attachments. Throws if they are malformed or lack the current one. */
export function activeAttachmentIds(request: {
  activeAttachmentIds: readonly string[];
  attachmentId: string;
}): Set<string> {
  const ids = request.activeAttachmentIds;
  if (ids.length > maxAttachments || !ids.every((id) => /^[\w-]{1,128}$/.test(id))) {
    throw new Error('Draft attachment IDs are invalid');
  }
  if (!ids.includes(request.attachmentId)) {
    throw new Error('Current draft attachment is missing from active attachments');
  }
  return new Set(ids);
}

/** Removes the files of attachments that have left the draft, and the older versions of the current one. */
export async function pruneInactiveAttachments(
  directory: string,
  activeIds: ReadonlySet<string>,
  keptPath: string,
  currentAttachmentId: string,
): Promise<void> {
  const longestFirst = [...activeIds].toSorted((a, b) => b.length - a.length);
  const isObsolete = (name: string): boolean => {
    // Ids may hold hyphens, so "a-b-1.png" belongs to "a-b" rather than to "a".
    const owner = longestFirst.find((id) => name.startsWith(`${id}-`));
    return owner === undefined || owner === currentAttachmentId;
  };
  const entries = await readdir(directory, { withFileTypes: true });
  const files = entries
    .filter((entry) => entry.isFile() && !entry.name.startsWith('.') && isObsolete(entry.name))
    .map(({ name }) => path.resolve(directory, name))
    .filter((file) => file !== path.resolve(keptPath));
  await Promise.all(files.map((file) => rm(file, { force: true })));
}
