import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { createSnippet } from '#shared/messages/search-snippet.ts';
import { getCurrentSessionNamespace } from '../chats/session-namespace.ts';
import { prepared, readTransaction } from '../db/database.ts';
import { assertSubChatIdentityAccess } from '../ownership.ts';
import {
  type GroupedSearchRow,
  groupSearchMessagesByChat,
  maxHitsPerChat,
} from './grouped-search.ts';
import { readHistoryWindow } from './history-window.ts';
import { findIndexTerms, indexPendingMessages } from './search-index.ts';
import { toIndexQuery } from './search-terms.ts';
import { headerColumns, type MessageHeader, type StoredMessage } from './stored-message.ts';

interface MessageSearchHit {
  chatId: string;
  chatName: string | null;
  /** When the user last wrote in the chat. The sidebar sorts by the same time. */
  chatUpdatedAt: Date;
  projectId: string | null;
  subChatId: string;
  messageId: string;
  role: StoredMessage['role'];
  /** One line of plain text around the match. */
  snippet: string;
  createdAt: Date;
}

/** At least this many of the newest matches are considered. */
const minScannedMatches = 2000;
/** Older matches of a very frequent word are skipped after this time. */
const maxSearchMs = 70;

const newestMatches = `
  SELECT messages_fts.rowid AS rowId, chat_id AS chatId
  FROM messages_fts CROSS JOIN messages INDEXED BY messages_row_chat ON row_id = messages_fts.rowid
  WHERE messages_fts MATCH $indexQuery ORDER BY messages_fts.rowid DESC`;

const searchableChat = `
  SELECT id FROM chats WHERE id = $chatId AND identity_key = $owner
    AND session_namespace = $sessionNamespace AND deleted_at IS NULL
    AND iif(json_valid(ext), ext ->> '$.agentExecutionOwner', NULL) IS NULL`;

const groupedHits = groupSearchMessagesByChat(
  `SELECT row_id, chat_id, chats.name AS chat_name, last_round_started_at AS chat_updated_at, project_id,
     sub_chat_id, message_id, role, messages.created_at
   FROM json_each($rowIds) AS hits JOIN messages ON row_id = hits.value JOIN chats ON chats.id = chat_id`,
  'row_id DESC',
  '$limit',
  { snippet: 'hit.searchable_text', source: 'JOIN messages AS hit ON hit.row_id = r.row_id' },
);

const matchesInSubChat = String.raw`
  FROM messages WHERE sub_chat_id = $subChatId AND searchable_text LIKE $pattern ESCAPE '\'
  ORDER BY sequence`;

/** Finds messages that contain all words of the query: the newest three in each of the `limit` last used chats. */
export function searchMessagesGlobal({
  query,
  limit,
}: {
  query: string;
  limit: number;
}): MessageSearchHit[] {
  const deadline = performance.now() + maxSearchMs;
  // During a full rebuild the search uses the part of the index that exists.
  indexPendingMessages(30);
  const indexQuery = toIndexQuery(query, findIndexTerms);
  if (!indexQuery) return [];
  const rowIds = JSON.stringify(findNewestMatches(indexQuery, limit, deadline));
  return prepared<GroupedSearchRow>(groupedHits)
    .all({ rowIds, limit })
    .map((row) => ({
      chatId: row.chat_id,
      chatName: row.chat_name,
      chatUpdatedAt: new Date(row.chat_updated_at * 1000),
      projectId: row.project_id,
      subChatId: row.sub_chat_id,
      messageId: row.message_id,
      role: row.role,
      snippet: createSnippet(row.snippet, query),
      createdAt: new Date(row.created_at * 1000),
    }));
}

/** Scans until enough chats are found, so that one long conversation about a word cannot hide the others. */
function findNewestMatches(indexQuery: string, limit: number, deadline: number): number[] {
  const owner = requireChatIdentityScope().identityKey;
  const sessionNamespace = getCurrentSessionNamespace();
  const chat = prepared(searchableChat);
  /** The hits of each chat, or null for a chat that the search leaves out. */
  const hitsByChat = new Map<string, number[] | null>();
  let found = 0;
  let scanned = 0;
  // One iterator instead of paging: for a frequent word, each new statement is slow to yield its first row.
  const matches = prepared<{ rowId: number; chatId: string }>(newestMatches);
  for (const { rowId, chatId } of matches.iterate({ indexQuery })) {
    let hits = hitsByChat.get(chatId);
    if (hits === undefined) {
      hits = chat.get({ chatId, owner, sessionNamespace }) ? [] : null;
      hitsByChat.set(chatId, hits);
      if (hits) found += 1;
    }
    if (hits && hits.length < maxHitsPerChat) hits.push(rowId);
    scanned += 1;
    if (scanned < minScannedMatches) continue;
    if (found >= limit || performance.now() > deadline) break;
  }
  return [...hitsByChat.values()].flatMap((hits) => hits ?? []);
}

/** Returns the messages of one conversation that contain the query literally, in full and oldest first. */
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
      `SELECT ${headerColumns} ${matchesInSubChat} LIMIT $limit`,
    ).all({
      subChatId,
      pattern: toPattern(query),
      limit: Math.min(Math.max(limit, 1), 300),
    });
    return readHistoryWindow(headers, 'raw');
  });
}

/** Returns the ids of all those messages. Unlike the messages themselves, they are small enough for each keystroke. */
export function listMatchesInSubChat(subChatId: string, query: string): string[] {
  assertSubChatIdentityAccess(subChatId);
  const text = query.trim();
  if (!text) return [];
  return prepared<{ id: string }>(`SELECT message_id AS id ${matchesInSubChat}`)
    .all({ subChatId, pattern: toPattern(text) })
    .map(({ id }) => id);
}

function toPattern(query: string): string {
  return `%${query.replaceAll(/[\\%_]/g, String.raw`\$&`)}%`;
}
