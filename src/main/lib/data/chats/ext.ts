import { eq } from 'drizzle-orm';
import { isRecord, parseJson } from '#shared/json.ts';
import { getDatabase, writeTransaction } from '../db/database.ts';
import { runMetadataWrite } from '../db/metadata-write.ts';
import { chats, subChats } from './schema.ts';

type Ext = Record<string, unknown>;

/** The members that areas keep with a chat or sub-chat. A text that cannot be read counts as none. */
export function parseExt(ext: string | null | undefined): Ext {
  const parsed = parseJson(ext ?? '');
  return isRecord(parsed) ? parsed : {};
}

/** Changes some members and leaves the others. Does nothing when there is no such chat. */
export function updateChatExt(chatId: string, change: (ext: Ext) => void): void {
  updateExt('chats', chats, chatId, change);
}

export function updateSubChatExt(subChatId: string, change: (ext: Ext) => void): void {
  updateExt('subChats', subChats, subChatId, change);
}

function updateExt(
  name: 'chats' | 'subChats',
  table: typeof chats | typeof subChats,
  id: string,
  change: (ext: Ext) => void,
): void {
  writeTransaction(() => {
    const isIt = eq(table.id, id);
    const row = getDatabase().select({ text: table.ext }).from(table).where(isIt).get();
    if (!row) return;
    // One that cannot be read fails here: writing over it would lose what others keep in it.
    const ext = JSON.parse(row.text || '{}') as Ext;
    change(ext);
    const text = Object.keys(ext).length > 0 ? JSON.stringify(ext) : null;
    runMetadataWrite(name, getDatabase().update(table).set({ ext: text }).where(isIt));
  });
}
