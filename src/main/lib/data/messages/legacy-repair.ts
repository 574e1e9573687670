import type { CategoryLogger } from '#shared/logger.ts';
import { getUserMessageText } from '#shared/messages/inline-parts.ts';
import { type AppDatabase, prepared, withDatabase, writeTransaction } from '../db/database.ts';
import { type LegacySubChat, parseLegacyMessages } from './legacy-conversation.ts';
import { rewriteMessages } from './message-writes.ts';
import {
  messageColumns,
  type MessageRow,
  rowToMessage,
  sdkTranscriptSource,
  type StoredMessage,
} from './stored-message.ts';

/** Names a sub-chat that has both a legacy array and message rows. */
interface MigrationCandidate {
  subChatId: string;
}

interface RepairResult extends MigrationCandidate {
  finalCount: number;
  insertedCount: number;
  removedCount: number;
}

/** Shorter answers, such as "Done.", can repeat by chance. */
const minDuplicateLength = 120;

/** Merges the legacy array with the existing rows. Returns null if that changes nothing. */
export function repairOneLegacySubChat(
  subChat: LegacySubChat,
  candidate: MigrationCandidate,
  database: AppDatabase,
  log: CategoryLogger,
): RepairResult | null {
  const legacy = parseLegacyMessages(subChat, log);
  if (legacy.length === 0) return null;
  const merge = (): RepairResult | null => {
    const existing = getExistingMessagesForSubChat(subChat.id);
    const merged = mergeLegacyAndExistingMessages(legacy, existing);
    const insertedCount = countMissing(merged, existing);
    const removedCount = countMissing(existing, merged);
    if (insertedCount === 0 && removedCount === 0) return null;
    rewriteMessages({ chatId: subChat.chatId, subChatId: subChat.id }, merged);
    return { ...candidate, finalCount: merged.length, insertedCount, removedCount };
  };
  return withDatabase(database, () => writeTransaction(merge));
}

/**
 * Returns whether an answer that was read from the engine's transcript only repeats another answer. The whole
 * text must match, because different answers can share a long opening.
 */
function isDuplicateAssistantProjection(
  message: StoredMessage,
  others: readonly StoredMessage[],
): boolean {
  if (!isSdkProjectionMessage(message)) return false;
  const text = normalizeComparableSearchText(message);
  if (text.length < minDuplicateLength) return false;
  return others.some(
    (other) => other.role === 'assistant' && normalizeComparableSearchText(other).includes(text),
  );
}

function getExistingMessagesForSubChat(subChatId: string): StoredMessage[] {
  return prepared<MessageRow>(
    `SELECT ${messageColumns} FROM messages WHERE sub_chat_id = $subChatId ORDER BY sequence`,
  )
    .all({ subChatId })
    .map(rowToMessage);
}

/** Puts the legacy messages first. Where both lists have an id, the row wins because it is newer. */
function mergeLegacyAndExistingMessages(
  legacy: readonly StoredMessage[],
  existing: readonly StoredMessage[],
): StoredMessage[] {
  const rows = new Map(existing.map((message) => [message.id, message]));
  const legacyIds = new Set(legacy.map(({ id }) => id));
  const newer = existing.filter(({ id }) => !legacyIds.has(id));
  const duplicateIds = findDuplicateSdkProjectionIds(legacy, newer);
  return [
    ...legacy.map((message) => rows.get(message.id) ?? message),
    ...newer.filter(({ id }) => !duplicateIds.has(id)),
  ];
}

function findDuplicateSdkProjectionIds(
  legacy: readonly StoredMessage[],
  newer: readonly StoredMessage[],
): Set<string> {
  const duplicates = newer.filter((message) => isDuplicateAssistantProjection(message, legacy));
  return new Set(duplicates.map(({ id }) => id));
}

function isSdkProjectionMessage({ role, metadata }: StoredMessage): boolean {
  return role === 'assistant' && metadata.source === sdkTranscriptSource;
}

function normalizeComparableSearchText({ parts }: StoredMessage): string {
  return getUserMessageText(parts).replaceAll(/\s+/g, ' ').trim();
}

/** Counts the messages whose id does not occur in `others`. */
function countMissing(
  messages: readonly StoredMessage[],
  others: readonly StoredMessage[],
): number {
  const ids = new Set(others.map(({ id }) => id));
  return messages.filter(({ id }) => !ids.has(id)).length;
}
