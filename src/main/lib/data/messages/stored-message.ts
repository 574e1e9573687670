import { normalizeHistoryParts } from '#shared/artifacts/artifact-links.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { Message, MessageMetadata } from '#shared/messages/message.ts';

/** The `source` in the metadata of messages that were made of an engine's transcript. */
export const sdkTranscriptSource = 'sdk-transcript';

/** A message as the history of a conversation gives it back. */
export interface StoredMessage extends Message {
  /** Its place in the conversation. */
  sequence: number;
  createdAt: Date;
  /** The message is too large to be read with others: it comes without parts and metadata. */
  historyContentOmitted?: true;
}

/** What can be said of a message without loading it. Sizes are in bytes, times in seconds. */
export interface MessageHeader {
  rowId: number;
  messageId: string;
  role: Message['role'];
  sequence: number;
  createdAt: number;
  partsBytes: number;
  metadataBytes: number;
}

export interface MessageRow extends Omit<MessageHeader, 'partsBytes' | 'metadataBytes'> {
  parts: string;
  metadata: string | null;
}

// Measuring a text in bytes reads only its length, never its pages.
export const headerColumns = `row_id AS rowId, message_id AS messageId, role, sequence,
  created_at AS createdAt, octet_length(parts) AS partsBytes,
  coalesce(octet_length(metadata), 0) AS metadataBytes`;

export const messageColumns = `row_id AS rowId, message_id AS messageId, role, sequence,
  created_at AS createdAt, parts, metadata`;

export function rowToMessage(row: MessageRow): StoredMessage {
  return toStoredMessage(
    row,
    normalizeHistoryParts(JSON.parse(row.parts) as Message['parts']),
    parseMetadata(row.metadata),
  );
}

export function toStoredMessage(
  header: Pick<MessageHeader, 'messageId' | 'role' | 'sequence' | 'createdAt'>,
  parts: Message['parts'],
  metadata: MessageMetadata,
): StoredMessage {
  const { messageId, role, sequence, createdAt } = header;
  return {
    id: messageId,
    role,
    parts,
    metadata,
    sequence,
    createdAt: new Date(createdAt * 1000),
  };
}

export function parseMetadata(text: string | null): MessageMetadata {
  const metadata = parseJson(text ?? '');
  return isRecord(metadata) ? metadata : {};
}
