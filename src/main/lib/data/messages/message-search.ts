import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { prepared } from '../db/database.ts';
import { assertSubChatIdentityAccess } from '../ownership.ts';
import { indexPendingMessages } from './search-index.ts';
import { toIndexQuery } from './search-terms.ts';
import {
  messageColumns,
  type MessageRow,
  rowToMessage,
  type StoredMessage,
} from './stored-message.ts';

/** A message that holds what was searched for, with the chat that it leads to. */
interface MessageSearchHit {
  chatId: string;
  chatName: string | null;
  subChatId: string;
  messageId: string;
  /** The text around the first place that was found. */
  snippet: string;
  createdAt: Date;
}

const hitsPerChat = 3;
/** So many of the newest matches always count. */
const leastMatches = 2000;
/** Older ones are left out when a word stands in so many that it takes longer. */
const maxSearchMs = 70;

const newestMatches = `
  SELECT messages_fts.rowid AS rowId, chats.id AS chatId, last_round_started_at AS usedAt
  FROM messages_fts CROSS JOIN messages ON row_id = messages_fts.rowid
  LEFT JOIN chats ON chats.id = chat_id AND identity_key = $owner
    AND session_namespace = $sessionNamespace AND deleted_at IS NULL
  WHERE messages_fts MATCH $indexQuery ORDER BY messages_fts.rowid DESC`;

const showHits = `
  SELECT chat_id AS chatId, chats.name AS chatName, sub_chat_id AS subChatId,
    message_id AS messageId, messages.created_at AS createdAt,
    substr(searchable_text, max(1, instr(lower(searchable_text), $firstWord) - 40), 160) AS snippet
  FROM json_each($rowIds) AS hits JOIN messages ON row_id = hits.value
  JOIN chats ON chats.id = chat_id ORDER BY hits.key`;

/** The last used chats with messages that hold all words of the query, each with its newest such messages. */
export function searchMessagesGlobal({
  query,
  limit,
}: {
  query: string;
  /** How many chats to find. */
  limit: number;
}): MessageSearchHit[] {
  const indexQuery = toIndexQuery(query);
  if (!indexQuery) return [];
  const end = performance.now() + maxSearchMs;
  // While a whole index is being rebuilt, the search makes do with what it has.
  indexPendingMessages(30);
  const rowIds = findNewestMatches(indexQuery, limit, end);
  const [firstWord = ''] = query.trim().toLowerCase().split(/\s+/);
  type Row = Omit<MessageSearchHit, 'createdAt'> & { createdAt: number };
  return prepared<Row>(showHits)
    .all({ rowIds: JSON.stringify(rowIds), firstWord })
    .map((row) => ({ ...row, createdAt: new Date(row.createdAt * 1000) }));
}

/** One long conversation about a word must not hide the others, so it goes on until there are enough chats. */
function findNewestMatches(indexQuery: string, limit: number, end: number): number[] {
  const owner = requireChatIdentityScope().identityKey;
  const { sessionNamespace } = AppProfile;
  const chats = new Map<string, { usedAt: number; rowIds: number[] }>();
  let count = 0;
  // Read row by row: with a frequent word, most of the time goes by before the first, for each statement anew.
  const matches = prepared<{ rowId: number; chatId: string | null; usedAt: number }>(
    newestMatches,
  ).iterate({ indexQuery, owner, sessionNamespace });
  for (const { rowId, chatId, usedAt } of matches) {
    if (chatId !== null) {
      const { rowIds } = chats.get(chatId) ?? { rowIds: [] };
      if (rowIds.length < hitsPerChat) chats.set(chatId, { usedAt, rowIds: [...rowIds, rowId] });
    }
    count += 1;
    if (count >= leastMatches && (chats.size >= limit || performance.now() > end)) break;
  }
  return [...chats.values()]
    .toSorted((a, b) => b.usedAt - a.usedAt)
    .slice(0, limit)
    .flatMap(({ rowIds }) => rowIds);
}

/** The messages of one conversation whose text holds the query as it stands, oldest first and whole. */
export function searchMessagesInSubChat(request: {
  subChatId: string;
  query: string;
  limit?: number;
}): StoredMessage[] {
  const { subChatId, limit = 100 } = request;
  const query = request.query.trim();
  assertSubChatIdentityAccess(subChatId);
  if (!query) return [];
  return prepared<MessageRow>(
    `SELECT ${messageColumns} FROM messages WHERE sub_chat_id = $subChatId
     AND searchable_text LIKE $pattern ESCAPE '\\' ORDER BY sequence LIMIT $limit`,
  )
    .all({
      subChatId,
      pattern: `%${query.replaceAll(/[\\%_]/g, String.raw`\$&`)}%`,
      limit: Math.min(Math.max(limit, 1), 300),
    })
    .map(rowToMessage);
}
