import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { Message } from '#shared/messages/message.ts';
import { prepared, readTransaction } from '../db/database.ts';
import { assertSubChatIdentityAccess } from '../ownership.ts';
import { readHistoryWindow } from './history-window.ts';
import { indexPendingMessages } from './search-index.ts';
import { toIndexQuery } from './search-terms.ts';
import { headerColumns, type MessageHeader, type StoredMessage } from './stored-message.ts';

/** A message that holds what was searched for, with the chat that it leads to. */
export interface MessageSearchHit {
  chatId: string;
  chatName: string | null;
  chatUpdatedAt: Date;
  projectId: string | null;
  subChatId: string;
  messageId: string;
  role: Message['role'];
  /** The text around the first place that was found. */
  snippet: string;
  createdAt: Date;
}

/** A word that stands in more messages than this finds the newest of them. */
const maxMatches = 2000;
const hitsPerChat = 3;

const searchChats = `
  WITH matches AS MATERIALIZED (
    SELECT messages.row_id, chats.id AS chat_id, chats.updated_at AS chat_updated_at
    FROM messages_fts
    CROSS JOIN messages ON messages.row_id = messages_fts.rowid
    CROSS JOIN chats ON chats.id = messages.chat_id
    WHERE messages_fts MATCH $indexQuery AND chats.identity_key = $owner
      AND chats.session_namespace = $sessionNamespace AND chats.deleted_at IS NULL
    ORDER BY messages_fts.rowid DESC LIMIT ${maxMatches}
  ), found_chats AS (
    SELECT DISTINCT chat_id, chat_updated_at FROM matches
    ORDER BY chat_updated_at DESC, chat_id DESC LIMIT $limit
  ), ranked AS (
    SELECT row_id, row_number() OVER (PARTITION BY chat_id ORDER BY row_id DESC) AS place
    FROM matches WHERE chat_id IN (SELECT chat_id FROM found_chats)
  )
  SELECT chats.id AS chatId, chats.name AS chatName, chats.updated_at AS chatUpdatedAt,
    chats.project_id AS projectId, messages.sub_chat_id AS subChatId,
    messages.message_id AS messageId, messages.role, messages.created_at AS createdAt,
    substr(searchable_text, max(1, instr(lower(searchable_text), $firstWord) - 40), 160) AS snippet
  FROM ranked JOIN messages USING (row_id) JOIN chats ON chats.id = messages.chat_id
  WHERE place <= ${hitsPerChat}
  ORDER BY chats.updated_at DESC, chats.id DESC, place`;

/** The newest chats with messages that hold all words of the query, each with its newest such messages. */
export function searchMessagesGlobal(request: {
  query: string;
  sessionNamespace: string;
  /** How many chats to find. */
  limit: number;
}): MessageSearchHit[] {
  const owner = requireChatIdentityScope().identityKey;
  const { query, sessionNamespace, limit } = request;
  const indexQuery = toIndexQuery(query);
  if (!indexQuery) return [];
  // While a whole index is being rebuilt, the search makes do with what it has.
  indexPendingMessages(30);
  type Row = Omit<MessageSearchHit, 'chatUpdatedAt' | 'createdAt'> & {
    chatUpdatedAt: number;
    createdAt: number;
  };
  const [firstWord = ''] = query.trim().toLowerCase().split(/\s+/);
  return prepared<Row>(searchChats)
    .all({ indexQuery, owner, sessionNamespace, limit, firstWord })
    .map((row) => ({
      ...row,
      chatUpdatedAt: new Date(row.chatUpdatedAt * 1000),
      createdAt: new Date(row.createdAt * 1000),
    }));
}

/** The messages of one conversation whose text holds the query as it stands, oldest first and whole. */
export function searchMessagesInSubChat(request: {
  subChatId: string;
  query: string;
  limit?: number;
}): StoredMessage[] {
  const { subChatId, limit = 100 } = request;
  const query = request.query.trim();
  return readTransaction(() => {
    assertSubChatIdentityAccess(subChatId);
    if (!query) return [];
    const headers = prepared<MessageHeader>(
      `SELECT ${headerColumns} FROM messages WHERE sub_chat_id = $subChatId
       AND searchable_text LIKE $pattern ESCAPE '\\' ORDER BY sequence LIMIT $limit`,
    ).all({
      subChatId,
      pattern: `%${query.replaceAll(/[\\%_]/g, String.raw`\$&`)}%`,
      limit: Math.min(Math.max(limit, 1), 300),
    });
    return readHistoryWindow(headers, 'raw');
  });
}
