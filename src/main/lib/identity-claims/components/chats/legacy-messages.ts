import type { messages } from '#main/lib/data/messages/schema.ts';
import { legacyMessageToInsert } from '#main/lib/data/messages/legacy-conversation.ts';
import { IdentityClaimError } from '#main/lib/system/claim-files/identity-claim-error.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { ClaimRow } from '../claimed-table.ts';

/** The messages of the conversation that have rows. */
interface ExistingMessages {
  ids: ReadonlySet<string>;
  sequences: ReadonlySet<number>;
}

/**
 * Returns the messages that a conversation still holds in the form of early versions, as rows. Those that have a row already
 * are left out. Throws if a message has no place.
 */
export function mergeLegacySubChatMessages(
  subChat: ClaimRow,
  existing: ExistingMessages,
): ClaimRow[] {
  const { messages: text, messages_migrated_at: migratedAt } = subChat;
  // Messages that were deleted since the migration must not come back.
  if (typeof text !== 'string' || text === '' || text === '[]' || migratedAt) return [];
  const list = parseJson(text);
  if (!Array.isArray(list)) throw new IdentityClaimError('CLAIM_LEGACY_MESSAGE_SOURCE_INVALID');
  const subChatId = String(subChat.id);
  const createdAt = Number(subChat.created_at) * 1000;
  const seen = new Set<string>();
  return list.flatMap((entry: unknown, index): ClaimRow[] => {
    if (!isRecord(entry)) return [];
    const dated = { createdAt, ...entry };
    const message = legacyMessageToInsert(dated, String(subChat.chat_id), subChatId, index);
    if (seen.has(message.messageId)) {
      throw new IdentityClaimError('CLAIM_LEGACY_MESSAGE_DUPLICATE');
    }
    seen.add(message.messageId);
    if (existing.ids.has(message.messageId)) return [];
    if (existing.sequences.has(index)) {
      throw new IdentityClaimError('CLAIM_LEGACY_SEQUENCE_CONFLICT');
    }
    return [toRow(message)];
  });
}

function toRow(message: typeof messages.$inferInsert): ClaimRow {
  const seconds = (date: Date | undefined): number =>
    Math.floor((date ?? new Date()).getTime() / 1000);
  return {
    // The same at each claim, unlike the id that the conversion makes up.
    id: `${message.subChatId}:${message.sequence}`,
    message_id: message.messageId,
    chat_id: message.chatId,
    sub_chat_id: message.subChatId,
    sequence: message.sequence,
    role: message.role,
    search_status: message.searchStatus,
    created_at: seconds(message.createdAt),
    updated_at: seconds(message.createdAt),
    metadata: message.metadata,
    searchable_text: message.searchableText,
    parts: message.parts,
  };
}
