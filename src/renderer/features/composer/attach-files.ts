import { pathOfFile } from '#renderer/platform/desktop/local-file.ts';
import type { Attachment } from './draft.ts';

/** Keeps a file that lies nowhere on this computer, such as a pasted image, and answers where it is now. */
export type SaveUpload = (upload: {
  name: string;
  bytes: Uint8Array<ArrayBuffer>;
}) => Promise<{ path: string }>;

/** What was chosen, dropped or pasted, ready to be sent. */
export function readFiles(files: readonly File[], save: SaveUpload): Promise<Attachment[]> {
  return Promise.all(files.map((file) => readFile(file, save)));
}

async function readFile(file: File, save: SaveUpload): Promise<Attachment> {
  const { name, type: mediaType, size } = file;
  const own = await pathOfFile(file);
  const path = own ?? (await save({ name, bytes: new Uint8Array(await file.arrayBuffer()) })).path;
  return { id: crypto.randomUUID(), name, mediaType, size, path, isOwnFile: own !== undefined };
}
