import { setTimeout } from 'node:timers/promises';
import { eq } from 'drizzle-orm';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getUserMessageText } from '#shared/messages/inline-parts.ts';
import { subChats } from '../chats/schema.ts';
import { getDatabase, isDatabaseOpen, prepared, writeTransaction } from '../db/database.ts';
import { runMetadataWrite } from '../db/metadata-write.ts';
import { checkSubChatIdentityAccess } from '../ownership.ts';
import {
  isLegacySubChat,
  type LegacyConversation,
  listLegacySubChats,
  readLegacyConversation,
} from './legacy-conversation.ts';
import { insertMessages, type NewMessage, rewriteMessages } from './message-writes.ts';
import {
  messageColumns,
  type MessageRow,
  rowToMessage,
  sdkTranscriptSource,
} from './stored-message.ts';
import { getMessageWriteVersion } from './write-versions.ts';

const log = createCategoryLogger('LegacyMessages');

const stepMs = 8;
const restMs = 40;

/** Gives the messages of old conversations rows of their own, in steps too short to be felt. */
export async function backfillMessagesFromSubChats(): Promise<void> {
  if (!isDatabaseOpen()) return;
  let migratedSubChats = 0;
  for (const subChatId of listLegacySubChats()) {
    await rest();
    if (!isDatabaseOpen()) return;
    try {
      if (await migrateInSteps(subChatId)) migratedSubChats += 1;
    } catch (error) {
      log.error('A legacy conversation could not be moved', { subChatId, error });
    }
  }
  if (migratedSubChats > 0) log.info('Legacy messages backfill completed', { migratedSubChats });
}

/** Everybody else gets a turn, and the application may end. */
async function rest(): Promise<void> {
  await setTimeout(restMs, undefined, { ref: false });
}

/** For whoever needs an old conversation before its turn has come. Answers whether its messages changed. */
export function migrateSubChatOnDemand(subChatId: string): boolean {
  return checkSubChatIdentityAccess(subChatId) && migrateAtOnce(subChatId);
}

/** The old text stays until the last step, so that whatever comes between can begin anew. */
async function migrateInSteps(subChatId: string): Promise<boolean> {
  const legacy = readLegacyConversation(subChatId);
  if (!legacy) return false;
  const left = findUnmoved(legacy);
  if (!left) return migrateAtOnce(subChatId);
  for (;;) {
    writeTransaction(() => {
      const end = performance.now() + stepMs;
      do insertMessages(legacy, left.splice(0, 1));
      while (left.length > 0 && performance.now() < end);
      if (left.length === 0) removeLegacyText(subChatId);
    });
    if (left.length === 0) return true;
    const version = getMessageWriteVersion(subChatId);
    await rest();
    if (!isDatabaseOpen()) return false;
    const isUntouched = getMessageWriteVersion(subChatId) === version && isLegacySubChat(subChatId);
    if (!isUntouched) return migrateAtOnce(subChatId);
  }
}

function migrateAtOnce(subChatId: string): boolean {
  const legacy = readLegacyConversation(subChatId);
  if (!legacy) return false;
  const left = findUnmoved(legacy);
  writeTransaction(() => {
    if (left) insertMessages(legacy, left);
    else rewriteMessages(legacy, mergeLegacyAndExistingMessages(legacy));
    removeLegacyText(subChatId);
  });
  return true;
}

/** What has no rows yet; undefined when there are others already, among which the old ones must find their place. */
function findUnmoved({ subChatId, messages }: LegacyConversation): NewMessage[] | undefined {
  const rows = prepared<{ id: string }>(
    'SELECT message_id AS id FROM messages WHERE sub_chat_id = $subChatId ORDER BY sequence',
  ).all({ subChatId });
  const areOld = rows.every(({ id }, index) => id === messages[index]?.id);
  return areOld ? messages.slice(rows.length) : undefined;
}

/** Kept, it would bring back what the user deletes from now on. */
function removeLegacyText(subChatId: string): void {
  runMetadataWrite(
    'subChats',
    getDatabase().update(subChats).set({ messages: '[]' }).where(eq(subChats.id, subChatId)),
  );
}

/** Messages that came later stay after the old ones. */
function mergeLegacyAndExistingMessages({
  subChatId,
  messages: legacy,
}: LegacyConversation): NewMessage[] {
  const existing = prepared<MessageRow>(
    `SELECT ${messageColumns} FROM messages WHERE sub_chat_id = $subChatId ORDER BY sequence`,
  )
    .all({ subChatId })
    .map(rowToMessage);
  const stored = new Map(existing.map((message) => [message.id, message]));
  const old = new Set(legacy.map(({ id }) => id));
  const answers = new Set(
    legacy.filter(({ role }) => role === 'assistant').map(({ parts }) => getUserMessageText(parts)),
  );
  return [
    ...legacy.map((message) => stored.get(message.id) ?? message),
    ...existing.filter(
      (message) => !old.has(message.id) && !isDuplicateAssistantProjection(message, answers),
    ),
  ];
}

/**
 * An answer that was also read from the engine's transcript is there twice, under two ids. It counts once if not a
 * word differs.
 */
function isDuplicateAssistantProjection(
  { parts, metadata }: NewMessage,
  answers: ReadonlySet<string>,
): boolean {
  if (metadata?.source !== sdkTranscriptSource) return false;
  const text = getUserMessageText(parts);
  return text !== '' && answers.has(text);
}
