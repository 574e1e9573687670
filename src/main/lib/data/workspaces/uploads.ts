import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import { createFileAtomic } from '#main/lib/system/atomic-file.ts';
import { resolveInside } from '#platform/system/path-inside.ts';
import { resolveManagedImageUploadRoot } from './managed-uploads.ts';

const maxNameLength = 120;

/** Stores an attachment under its own name, adding a number if that name is taken. */
export async function saveUpload(
  root: string,
  chatId: string,
  upload: { name: string; bytes: Uint8Array },
): Promise<string> {
  const directory = await prepareUploadsDirectory(root, chatId);
  const { name, ext } = path.parse(toFileName(upload.name));
  for (let copy = 1; ; copy++) {
    const file = path.join(directory, copy === 1 ? name + ext : `${name} (${copy})${ext}`);
    if (await createFileAtomic(file, upload.bytes)) return file;
  }
}

/** Creates a chat's uploads directory and returns its real path. Throws if an agent has replaced it with a link. */
export async function prepareUploadsDirectory(root: string, chatId: string): Promise<string> {
  await mkdir(root, { recursive: true });
  await mkdir(await resolveInside(root, path.join(chatId, 'uploads')), { recursive: true });
  return resolveManagedImageUploadRoot(chatId, root);
}

/** Returns a name that every file system accepts and that contains no path separators. */
function toFileName(name: string): string {
  const plain = name.replaceAll(/[\p{Cc}\\/:*?"<>|]+/gu, '_').replace(/^[.\s]+|[.\s]+$/g, '');
  const { name: stem, ext } = path.parse(plain);
  return (stem.slice(0, maxNameLength) || 'file') + ext.slice(0, 20);
}
