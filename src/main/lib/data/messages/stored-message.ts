import { normalizeHistoryParts } from '#shared/artifacts/artifact-links.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { Message, MessageMetadata } from '#shared/messages/message.ts';
import { partsBytesSql, partsSql } from './message-content.ts';

/** The `metadata.source` of messages that were built from an engine's transcript. */
export const sdkTranscriptSource = 'sdk-transcript';

/** A message as it is read from the database. */
export interface StoredMessage extends Message {
  /** The message's position in the conversation. Sequence numbers can have gaps. */
  sequence: number;
  createdAt: Date;
  /** Set when the message exceeds the read budget. Its parts and metadata are then empty. */
  historyContentOmitted?: true;
}

/**
 * The columns of a message that can be read without loading its content. Sizes are in bytes, times in seconds.
 */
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

export const headerColumns = `row_id AS rowId, message_id AS messageId, role, sequence,
  created_at AS createdAt, ${partsBytesSql} AS partsBytes,
  coalesce(octet_length(metadata), 0) AS metadataBytes`;

export const messageColumns = `row_id AS rowId, message_id AS messageId, role, sequence,
  created_at AS createdAt, ${partsSql} AS parts, metadata`;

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
