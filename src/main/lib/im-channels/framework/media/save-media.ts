import { randomUUID } from 'node:crypto';
import { writeFile } from 'node:fs/promises';
import path from 'node:path';
import { extension, lookup } from 'mime-types';
import { sanitizeFileName } from '#main/lib/app-connectors/worker-kit/file-names.ts';
import { readBitmapFormat } from '#shared/files/image-type.ts';

/**
 * Writes a received file and returns its path. Agents see the sender's name for it, and a random part keeps files of
 * the same name apart.
 */
export async function saveMediaToLocal(
  directory: string,
  bytes: Uint8Array,
  { fileName = 'file', mimeType }: { fileName?: string; mimeType?: string } = {},
): Promise<string> {
  const name = sanitizeFileName(fileName);
  const fromType = extension(mimeType ?? '');
  const suffix = path.extname(name) || (fromType ? `.${fromType}` : '');
  const stem = path.basename(name, path.extname(name));
  const file = path.join(directory, `${stem}-${randomUUID().slice(0, 13)}${suffix}`);
  await writeFile(file, bytes, { flag: 'wx', mode: 0o600 });
  return file;
}

/** Recognises images by their content and other files by their name. */
export function detectMimeType(bytes: Uint8Array, fileName = ''): string {
  const detected = readBitmapFormat(bytes)?.mediaType ?? lookup(fileName);
  return detected || 'application/octet-stream';
}
