import { and, eq, or } from 'drizzle-orm';
import * as z from 'zod';
import { getChatRow, getSubChatById } from '#main/lib/data/chats/read-chats.ts';
import { chats, subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { messages } from '#main/lib/data/messages/schema.ts';
import { chatIdentityCondition } from '#main/lib/data/ownership.ts';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, updateSetting } from '#main/lib/data/settings/settings.ts';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { isRecord } from '#shared/json.ts';

const referenceSchema = z.object({ chatId: z.string(), subChatId: z.string() });
export type WorkSessionRef = z.infer<typeof referenceSchema>;

type LocalPageOrigin =
  | { kind: 'missing' }
  | { kind: 'unavailable'; reason: 'ambiguous' | 'unsupported' | 'not_found' }
  | ({ kind: 'local' } & WorkSessionRef);

/** Translates the ids that other devices and the cloud use into local ones. */
interface SessionMappings {
  toLocalChatId?: (id: string) => string | undefined;
  findSyncedChatId?: (id: string) => string | undefined;
}

function originSetting(pageId: string, workSessionId: string) {
  const key = `internal:page-origin:${canonicalJsonDigest([pageId, workSessionId])}`;
  return defineSetting({ key, schema: z.unknown(), default: null, scope: 'identity' });
}

/** Records which conversation a page came from. Two different ones make the origin ambiguous for good. */
export function rememberLocalPageOrigin(
  pageId: string,
  workSessionId: string,
  { chatId, subChatId }: WorkSessionRef,
): void {
  updateSetting(originSetting(pageId, workSessionId), (stored) => {
    const isSame = isRecord(stored) && stored.chatId === chatId && stored.subChatId === subChatId;
    return stored === null || isSame ? { chatId, subChatId } : { ambiguous: true };
  });
}

export function lookupLocalPageOrigin(pageId: string, workSessionId: string): LocalPageOrigin {
  const stored = getSetting(originSetting(pageId, workSessionId), { throwOnError: true });
  if (stored === null) return { kind: 'missing' };
  if (isRecord(stored) && stored.ambiguous) return { kind: 'unavailable', reason: 'ambiguous' };
  const { data: reference } = referenceSchema.safeParse(stored);
  if (!reference) return { kind: 'unavailable', reason: 'unsupported' };
  const subChat = getSubChatById(reference.subChatId);
  if (!subChat) return { kind: 'unavailable', reason: 'not_found' };
  if (subChat.chatId !== reference.chatId) return { kind: 'unavailable', reason: 'ambiguous' };
  return { kind: 'local', ...reference };
}

/** Returns the identity's task, conversations and messages that the ids may name. */
export function findConversationOriginRecords(
  id: string,
  messageId?: string,
  { toLocalChatId, findSyncedChatId }: SessionMappings = {},
) {
  const branches = getDatabase()
    .select({ subChatId: subChats.id, chat: chats })
    .from(subChats)
    .innerJoin(chats, eq(chats.id, subChats.chatId))
    .where(and(chatIdentityCondition(), or(eq(subChats.id, id), eq(subChats.sessionId, id))))
    .all();
  const own = getChatRow(toLocalChatId?.(id) ?? id);
  const syncedId = own || branches.length > 0 ? undefined : findSyncedChatId?.(id);
  const chat = syncedId ? getChatRow(syncedId) : own;
  return { chat, branches, turns: messageId ? findTurns(messageId) : [] };
}

function findTurns(messageId: string) {
  return getDatabase()
    .select({ chatId: messages.chatId, subChatId: messages.subChatId, role: messages.role })
    .from(messages)
    .innerJoin(chats, eq(chats.id, messages.chatId))
    .where(and(chatIdentityCondition(), eq(messages.messageId, messageId)))
    .all();
}
