import { eq } from 'drizzle-orm';
import { isRecord, parseJson } from '#shared/json.ts';
import { getDatabase, writeTransaction } from '../db/database.ts';
import { runMetadataWrite } from '../db/metadata-write.ts';
import { chats, subChats } from './schema.ts';

type Ext = Record<string, unknown>;

/** Parses the `ext` column, in which each area keeps its own members. Unreadable text counts as empty. */
export function parseExt(ext: string | null | undefined): Ext {
  const parsed = parseJson(ext ?? '');
  return isRecord(parsed) ? parsed : {};
}

/** Parses an `ext` that will be written back. Unreadable text is preserved in the member `unreadableExt`. */
export function parseExtForUpdate(ext: string | null | undefined): Ext {
  if (!ext) return {};
  const parsed = parseJson(ext);
  return isRecord(parsed) ? parsed : { unreadableExt: ext };
}

/** Applies `change` to the chat's `ext` in one transaction. Does nothing if the chat does not exist. */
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
    const byId = eq(table.id, id);
    const row = getDatabase().select({ text: table.ext }).from(table).where(byId).get();
    if (!row) return;
    const ext = parseExtForUpdate(row.text);
    change(ext);
    const text = Object.keys(ext).length > 0 ? JSON.stringify(ext) : null;
    runMetadataWrite(
      getDatabase(),
      name,
      getDatabase().update(table).set({ ext: text }).where(byId),
    );
  });
}

export function readWorkspaceModeId(ext: string | null | undefined): string | undefined {
  const { workspaceModeId } = parseExt(ext);
  return typeof workspaceModeId === 'string' ? workspaceModeId : undefined;
}
