import { prepared } from '../db/database.ts';
import { storePieces, toUnchangedContent } from './message-content.ts';
import { bumpMessageWriteVersion } from './write-versions.ts';

/** A message as another database holds it. Times are in seconds. */
export interface CopiedMessage {
  id: string;
  message_id: string;
  chat_id: string;
  sub_chat_id: string;
  sequence: number;
  role: string;
  search_status: string;
  created_at: number;
  updated_at: number;
  metadata: string | null;
  searchable_text: string;
  /** JSON list, however long. */
  parts: string;
}

/** Adds a message as it is, without checking its owner. Call it inside a transaction. */
export function insertCopiedMessage(message: CopiedMessage): void {
  const content = toUnchangedContent(message.parts, message.searchable_text);
  const parts = content.parts.column;
  const searchableText = content.searchableText.column;
  const { rowId } = prepared<{ rowId: number }>(
    `INSERT INTO messages (id, message_id, chat_id, sub_chat_id, sequence, role, search_status, created_at, updated_at,
       metadata, searchable_text, parts)
     VALUES ($id, $message_id, $chat_id, $sub_chat_id, $sequence, $role, $search_status, $created_at, $updated_at,
       $metadata, $searchableText, $parts)
     RETURNING row_id AS rowId`,
  ).get({ ...message, searchableText, parts })!;
  const isInRow = parts === message.parts && searchableText === message.searchable_text;
  if (!isInRow) storePieces(rowId, content);
  bumpMessageWriteVersion(message.sub_chat_id);
}
