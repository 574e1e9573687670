import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import { createFileAtomic } from '#main/lib/system/atomic-file.ts';
import { resolveInside } from '#platform/system/path-inside.ts';

const longestName = 120;

/** Keeps a file that the user gave to a chat, under its own name or one like it. */
export async function saveUpload(
  root: string,
  chatId: string,
  upload: { name: string; bytes: Uint8Array },
): Promise<string> {
  await mkdir(root, { recursive: true });
  // An agent may have put a link where the directory was.
  const directory = await resolveInside(root, path.join(chatId, 'uploads'));
  await mkdir(directory, { recursive: true });
  const { name, ext } = path.parse(toFileName(upload.name));
  for (let copy = 1; ; copy++) {
    const file = path.join(directory, copy === 1 ? name + ext : `${name} (${copy})${ext}`);
    if (await createFileAtomic(file, upload.bytes)) return file;
  }
}

/** A name that every file system takes, and that is no path. */
function toFileName(name: string): string {
  const plain = name.replaceAll(/[\p{Cc}\\/:*?"<>|]+/gu, '_').replace(/^[.\s]+|[.\s]+$/g, '');
  const { name: stem, ext } = path.parse(plain);
  return (stem.slice(0, longestName) || 'file') + ext.slice(0, 20);
}
