import * as z from 'zod';
import { defineSubChatField } from '#main/lib/data/chats/core/define-chat-field.ts';
import { getSubChatById } from '#main/lib/data/chats/read-chats.ts';
import { readRecentMessages } from '#main/lib/data/messages/recent-messages.ts';
import {
  getMessageById,
  getMessageSequenceEntries,
} from '#main/lib/data/messages/message-lookups.ts';
import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import { assertSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { parseJson } from '#shared/json.ts';
import { isToolPart } from '#shared/messages/message-accumulator.ts';

export const HISTORY_READ_TOOL_NAME = 'nuvikwork_history_read';
export const maxReferenceLength = 2048;

const referencePrefix = 'h1.';
const searchedMessages = 12;
const maxListedParts = 20;

const id = z.string().min(1).max(200);
const referenceSchema = z.looseObject({
  subChatId: id,
  sessionId: id,
  messageId: id,
  digest: z.string().regex(/^[\da-f]{64}$/),
});

/** The latest evidence. It lies before the boundary message. */
const checkpointField = defineSubChatField({
  name: 'historyEvidence',
  schema: z.object({ sessionId: id, boundaryMessageId: id }),
  sync: false,
});

/** Fires when a conversation has got evidence to read, and with it the tool. */
export const historyEvidenceOffered = new Emitter();

/**
 * Returns references to the tool results of the latest answers, for a new session that gets only the text of the
 * history. Returns an empty string if there are none.
 */
export function offerHistoryEvidence(
  subChatId: string,
  sessionId: string,
  beforeSequence: number,
): string {
  const { messages } = readRecentMessages({
    subChatId,
    beforeSequence,
    limit: searchedMessages,
  });
  const lines = messages.flatMap((message) => {
    const calls = message.parts.flatMap((part, index) =>
      isToolPart(part) ? `${index} ${part.toolName}` : [],
    );
    if (calls.length === 0) return [];
    const members = { subChatId, sessionId, messageId: message.id, digest: digestOf(message) };
    const reference = referencePrefix + Buffer.from(JSON.stringify(members)).toString('base64url');
    const earlier = calls.length - maxListedParts;
    const parts = [...(earlier > 0 ? [`${earlier} earlier`] : []), ...calls.slice(-maxListedParts)];
    return `${reference} (parts: ${parts.join(', ')})`;
  });
  const boundary = getMessageSequenceEntries(subChatId).find(
    ({ sequence }) => sequence === beforeSequence,
  );
  if (lines.length === 0 || !boundary) return '';
  checkpointField.write(subChatId, { sessionId, boundaryMessageId: boundary.id });
  historyEvidenceOffered.emit();
  return `The tool results of your latest answers can be read with ${HISTORY_READ_TOOL_NAME}:\n${lines.join('\n')}`;
}

export function hasHistoryEvidence(subChatId: string): boolean {
  return checkpointField.read(getSubChatById(subChatId)) !== undefined;
}

/** Returns the answer that a reference names. Throws unless it lies before the conversation's checkpoint. */
export function readHistoryEvidenceSource(source: {
  chatId: string;
  subChatId: string;
  reference: string;
}): StoredMessage {
  const { chatId, subChatId } = source;
  const evidence = parseReference(source.reference);
  assertSubChatIdentityAccess(subChatId, undefined, chatId);
  const subChat = getSubChatById(subChatId);
  if (
    evidence.subChatId !== subChatId ||
    subChat?.sessionId !== evidence.sessionId ||
    subChat.chat.deletedAt
  ) {
    throw new Error('History evidence session is no longer available');
  }
  const message = getMessageById(subChatId, evidence.messageId);
  const boundary = getMessageById(
    subChatId,
    checkpointField.read(subChat)?.boundaryMessageId ?? '',
  );
  if (message?.role !== 'assistant' || !boundary || message.sequence >= boundary.sequence) {
    throw new Error('History evidence is outside the confirmed history boundary');
  }
  if (digestOf(message) !== evidence.digest) throw new Error('History evidence has changed');
  return message;
}

function parseReference(text: string): z.infer<typeof referenceSchema> {
  const payload = Buffer.from(text.slice(referencePrefix.length), 'base64url').toString();
  const { data } = referenceSchema.safeParse(parseJson(payload));
  if (data && text.startsWith(referencePrefix) && text.length <= maxReferenceLength) return data;
  throw new Error('Invalid history evidence reference');
}

function digestOf({ parts }: StoredMessage): string {
  return canonicalJsonDigest(parts.map((part) => (isToolPart(part) ? part.toolCallId : null)));
}
