import { pathOfFile } from '../desktop/local-file.ts';
import type { RpcApi } from '../rpc/rpc-api.ts';
import type { Attachment } from './draft.ts';

/**
 * Saves a file that has no path, such as a pasted image, and returns where it was saved. `subChatId` names the
 * conversation whose upload it is. `isOwnFile` is true if it is kept like a file that the user has chosen.
 */
export type SaveUpload = (upload: {
  name: string;
  bytes: Uint8Array<ArrayBuffer>;
}) => Promise<{ path: string; subChatId?: string; isOwnFile?: boolean }>;

/** Saves files for a message that does not belong to a conversation of this computer. */
export function createDraftUpload({ chats }: Pick<RpcApi, 'chats'>): SaveUpload {
  return async (upload) => {
    const { subChatId } = await chats.getOrCreateSessionDraft.mutate({});
    return chats.saveUpload.mutate({ subChatId, ...upload });
  };
}

/** Turns chosen, dropped or pasted files into attachments. */
export function readFiles(files: readonly File[], save: SaveUpload): Promise<Attachment[]> {
  return Promise.all(files.map((file) => readFile(file, save)));
}

async function readFile(file: File, save: SaveUpload): Promise<Attachment> {
  const { name, type: mediaType, size } = file;
  const attachment = { id: crypto.randomUUID(), name, mediaType, size };
  const own = await pathOfFile(file);
  if (own !== undefined) return { ...attachment, path: own, isOwnFile: true };
  const bytes = new Uint8Array(await file.arrayBuffer());
  const { path, subChatId, isOwnFile = false } = await save({ name, bytes });
  return { ...attachment, path, isOwnFile, uploadedTo: subChatId };
}
