import { setImmediate } from 'node:timers/promises';
import { and, isNull, sql } from 'drizzle-orm';
import { getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { CodedError } from '#shared/errors.ts';
import type { Message, MessageMetadata } from '#shared/messages/message.ts';
import { getDatabase, prepared } from '../db/database.ts';
import { copyPieces, listMessagesInPieces, replaceInPieces } from '../messages/message-content.ts';
import { getMessageById } from '../messages/message-lookups.ts';
import { parseMetadata } from '../messages/stored-message.ts';
import {
  assertSubChatIdentityAccess,
  chatIdentityCondition,
  identityTransaction,
} from '../ownership.ts';
import { chats } from './schema.ts';

interface Conversation {
  chatId: string;
  subChatId: string;
}

/** The longest time for which one copy step blocks the main thread. */
const stepMs = 8;

/**
 * Copies messages up to `lastSequence` into another conversation, in short transactions. Throws
 * `FORK_POINT_UNAVAILABLE` if they are deleted meanwhile.
 */
export async function copyMessages(
  source: Conversation,
  copy: Conversation,
  lastSequence: number,
): Promise<void> {
  for (let copied = -1; copied < lastSequence; await setImmediate()) {
    copied = identityTransaction(() => {
      assertSubChatIdentityAccess(source.subChatId, getChatIdentityScope(), source.chatId);
      const end = performance.now() + stepMs;
      let sequence = copied;
      while (sequence < lastSequence && performance.now() < end) {
        sequence = copyNextMessage(source, copy, sequence);
      }
      return sequence;
    });
  }
}

function copyNextMessage(source: Conversation, copy: Conversation, after: number): number {
  const from = prepared<{ rowId: number }>(
    `SELECT row_id AS rowId FROM messages WHERE sub_chat_id = $subChatId AND sequence > $after
     ORDER BY sequence LIMIT 1`,
  ).get({ subChatId: source.subChatId, after });
  if (!from) throw new CodedError('FORK_POINT_UNAVAILABLE');
  // The copy has its own uploads folder, so the paths and URLs in its parts must point there. An answer's copy says
  // where it comes from, so that nobody rates the same answer twice.
  const next = prepared<{ rowId: number; sequence: number }>(
    `INSERT INTO messages (id, message_id, chat_id, sub_chat_id, sequence, role, created_at, updated_at,
       metadata, searchable_text, parts)
     SELECT lower(hex(randomblob(16))), message_id, $chatId, $subChatId, sequence, role, created_at,
       updated_at, iif(role = 'assistant' AND json_valid(metadata),
         json_insert(metadata, '$.forkFeedbackSourceMessageId', message_id), metadata), searchable_text,
       replace(replace(parts, $sourceChatId || '/uploads', $chatId || '/uploads'),
         $sourceChatId || '\\\\uploads', $chatId || '\\\\uploads')
     FROM messages WHERE row_id = $fromRowId RETURNING row_id AS rowId, sequence`,
  ).get({ ...copy, sourceChatId: source.chatId, fromRowId: from.rowId })!;
  if (copyPieces(from.rowId, next.rowId)) {
    const folders = ['/uploads', String.raw`\\uploads`];
    replaceInPieces(
      next.rowId,
      folders.map((folder) => [source.chatId + folder, copy.chatId + folder]),
    );
  }
  return next.sequence;
}

/** Replaces literal texts in the parts and the metadata of a copy's messages. */
export function replaceInCopiedMessages(
  subChatId: string,
  pairs: readonly (readonly [from: string, to: string])[],
): void {
  identityTransaction(() => {
    assertSubChatIdentityAccess(subChatId);
    const update = prepared(
      `UPDATE messages SET parts = replace(parts, $from, $to), metadata = replace(metadata, $from, $to)
       WHERE sub_chat_id = $subChatId AND instr(parts, $from) > 0`,
    );
    for (const [from, to] of pairs) update.run({ subChatId, from, to });
    const updateMetadata = prepared(
      'UPDATE messages SET metadata = replace(metadata, $from, $to) WHERE row_id = $rowId',
    );
    for (const rowId of listMessagesInPieces(subChatId)) {
      if (!replaceInPieces(rowId, pairs)) continue;
      for (const [from, to] of pairs) updateMetadata.run({ rowId, from, to });
    }
  });
}

type CopiedAnswer = Pick<Message, 'id' | 'role' | 'parts' | 'metadata'>;

/** Lists a copy's answers in order. Their parts are empty unless `needsParts` asks for them. */
export function listCopiedAnswers(
  subChatId: string,
  needsParts: (metadata: MessageMetadata) => boolean,
): CopiedAnswer[] {
  assertSubChatIdentityAccess(subChatId);
  return prepared<{ id: string; metadata: string | null }>(
    `SELECT message_id AS id, metadata FROM messages
     WHERE sub_chat_id = $subChatId AND role = 'assistant' ORDER BY sequence`,
  )
    .all({ subChatId })
    .map((row) => {
      const metadata = parseMetadata(row.metadata);
      const parts = needsParts(metadata) ? getMessageById(subChatId, row.id)!.parts : [];
      return { id: row.id, role: 'assistant', parts, metadata };
    });
}

/** Replaces the metadata of copied answers and leaves their parts untouched. */
export function writeCopiedMetadata(subChatId: string, answers: readonly CopiedAnswer[]): void {
  identityTransaction(() => {
    assertSubChatIdentityAccess(subChatId);
    const update = prepared(
      'UPDATE messages SET metadata = $metadata WHERE sub_chat_id = $subChatId AND message_id = $id',
    );
    for (const { id, metadata } of answers) {
      update.run({ subChatId, id, metadata: JSON.stringify(metadata) });
    }
  });
}

/** Returns the next free numbered name within the project: "Report 3" follows "Report" and "Report 2". */
export function getForkedChatName(
  sourceName: string | null,
  projectId: string | null,
): string | null {
  if (!sourceName) return null;
  const names = getDatabase()
    .select({ name: chats.name })
    .from(chats)
    .where(
      and(
        chatIdentityCondition(),
        sql`${chats.projectId} IS ${projectId}`,
        isNull(chats.deletedAt),
      ),
    )
    .all()
    .map(({ name }) => name ?? '');
  const stem = sourceName.replace(/ (?:\d+|\(\d+\))$/, '');
  const base = names.includes(stem) ? stem : sourceName;
  const numbers = names
    .filter((name) => name.startsWith(`${base} `))
    .map((name) => /^(?:(\d+)|\((\d+)\))$/.exec(name.slice(base.length + 1)))
    .map((found) => Number(found?.[1] ?? found?.[2] ?? 1));
  return `${base} ${Math.max(1, ...numbers) + 1}`;
}
