import type Database from 'better-sqlite3';
import { and, eq, isNull, sql } from 'drizzle-orm';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import {
  createCommandSnippet,
  createPhraseTest,
  createSnippet,
  findMatches,
} from '#shared/messages/search-snippet.ts';
import { nativeChatCondition } from '../chats/core/chat-conditions.ts';
import { chats } from '../chats/schema.ts';
import { getCurrentSessionNamespace } from '../chats/core/session-namespace.ts';
import { isSearchIndexDamage, reportDatabaseFailure } from '../db/damage.ts';
import { getDatabase, prepared, readTransaction } from '../db/database.ts';
import { assertSubChatIdentityAccess } from '../ownership.ts';
import {
  type GroupedSearchRow,
  groupSearchMessagesByChat,
  maxHitsPerChat,
} from './grouped-search.ts';
import { readHistoryWindow } from './history-window.ts';
import { searchableBytesSql, searchableTextSql } from './message-content.ts';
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
  /** One line of plain text around the match, or from the beginning if that is in a tool call. */
  snippet: string;
  isInToolCall: boolean;
  createdAt: Date;
}

/** At least this many of the newest matches are considered. */
const minScannedMatches = 2000;

const newestMatches = `
  SELECT messages_fts.rowid AS rowId, chat_id AS chatId
  FROM messages_fts CROSS JOIN messages INDEXED BY messages_row_chat ON row_id = messages_fts.rowid
  WHERE messages_fts MATCH $indexQuery AND is_wanted_match(chat_id) ORDER BY messages_fts.rowid DESC`;

/** A schedule's runs use the same words each time and would crowd out everything else. */
const maxRunsPerSchedule = 3;

interface GlobalSearch {
  readonly query: string;
  readonly limit: number;
  /** Limits the search to these chats, which may be those of applications' agents. */
  readonly chatIds?: ReadonlySet<string>;
}

/** Prepares the query for one chat. It returns nothing for a chat that the search leaves out. */
function prepareSearchableChat(includesAgents: boolean) {
  const scheduleId = sql<string | null>`(SELECT task_id FROM task_run_logs AS run
    WHERE run.chat_id = chats.id LIMIT 1)`;
  return getDatabase()
    .select({ scheduleId })
    .from(chats)
    .where(
      and(
        eq(chats.id, sql.placeholder('chatId')),
        eq(chats.identityKey, requireChatIdentityScope().identityKey),
        eq(chats.sessionNamespace, getCurrentSessionNamespace()),
        isNull(chats.deletedAt),
        includesAgents ? undefined : nativeChatCondition(chats.ext),
      ),
    )
    .prepare();
}

/** The longest message whose parts are read for each keystroke. */
const maxParsedBytes = 1024 * 1024;

// A message is found by its tool calls too, but commands, paths and JSON are hard to read.
const writtenText = `
  (SELECT group_concat(part.value ->> 'text', char(10))
   FROM json_each(iif(octet_length(hit.parts) <= ${maxParsedBytes}, hit.parts, '[]')) AS part
   WHERE part.value ->> 'type' IN ('text', 'link'))`;

const groupedHits = groupSearchMessagesByChat(
  `SELECT row_id, chat_id, chats.name AS chat_name, last_round_started_at AS chat_updated_at, project_id,
     sub_chat_id, message_id, role, messages.created_at
   FROM json_each($rowIds) AS hits JOIN messages ON row_id = hits.value JOIN chats ON chats.id = chat_id`,
  'row_id DESC',
  '$limit',
  {
    snippet: `json_array(${writtenText}, ${searchableTextSql('hit')})`,
    source: 'JOIN messages AS hit ON hit.row_id = r.row_id',
  },
);

/** Finds messages that contain all words of the query: the newest three in each of the `limit` last used chats. */
export function searchMessagesGlobal(search: GlobalSearch): MessageSearchHit[] {
  try {
    return searchIndex(search);
  } catch (error) {
    if (!isSearchIndexDamage(error) || reportDatabaseFailure(error)) throw error;
    return searchIndex(search);
  }
}

function searchIndex({ query, limit, chatIds }: GlobalSearch): MessageSearchHit[] {
  // During a full rebuild the search uses the part of the index that exists.
  indexPendingMessages(30);
  const indexQuery = toIndexQuery(query, findIndexTerms);
  if (!indexQuery) return [];
  const rowIds = JSON.stringify(findNewestMatches(indexQuery, limit, chatIds));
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
      ...describeMatch(row.snippet, query),
      createdAt: new Date(row.created_at * 1000),
    }));
}

function describeMatch(
  texts: string,
  query: string,
): Pick<MessageSearchHit, 'snippet' | 'isInToolCall'> {
  const [written, all] = JSON.parse(texts) as [written: string | null, all: string];
  const isInToolCall = written !== null && findMatches(written, query).length === 0;
  const snippet = isInToolCall
    ? createCommandSnippet(all, query)
    : createSnippet(written ?? all, query);
  return { snippet, isInToolCall };
}

/** Scans until enough chats are found, so that one long conversation about a word cannot hide the others. */
function findNewestMatches(
  indexQuery: string,
  limit: number,
  chatIds?: ReadonlySet<string>,
): number[] {
  const chat = prepareSearchableChat(chatIds !== undefined);
  const runCounts = new Map<string, number>();
  const isListed = (chatId: string): boolean => {
    if (chatIds?.has(chatId) === false) return false;
    const row = chat.get({ chatId });
    if (!row?.scheduleId) return row !== undefined;
    const count = (runCounts.get(row.scheduleId) ?? 0) + 1;
    runCounts.set(row.scheduleId, count);
    return count <= maxRunsPerSchedule;
  };
  /** The hits of each chat, or null for a chat that the search leaves out. */
  const hitsByChat = new Map<string, number[] | null>();
  let found = 0;
  let scanned = 0;
  const isEnough = () => found >= limit && scanned >= minScannedMatches;
  const isWanted = (chatId: string): boolean => {
    scanned += 1;
    const hits = hitsByChat.get(chatId);
    return hits === undefined || (hits !== null && hits.length < maxHitsPerChat) || isEnough();
  };
  return withMatchFilter(isWanted, () => {
    // One iterator instead of paging: for a frequent word, each new statement is slow to yield its first row.
    const matches = prepared<{ rowId: number; chatId: string }>(newestMatches);
    for (const { rowId, chatId } of matches.iterate({ indexQuery })) {
      if (isEnough()) break;
      let hits = hitsByChat.get(chatId);
      if (hits === undefined) {
        hits = isListed(chatId) ? [] : null;
        hitsByChat.set(chatId, hits);
        if (hits) found += 1;
      }
      hits?.push(rowId);
    }
    return [...hitsByChat.values()].flatMap((hits) => hits ?? []);
  });
}

let matchFilter: (chatId: string) => boolean = () => true;
const filteredClients = new WeakSet<Database.Database>();

/** Has SQLite skip matches, which is several times faster than reading them all. */
function withMatchFilter<Result>(filter: typeof matchFilter, work: () => Result): Result {
  const { $client } = getDatabase();
  if (!filteredClients.has($client)) {
    $client.function('is_wanted_match', (chatId) => Number(matchFilter(chatId as string)));
    filteredClients.add($client);
  }
  matchFilter = filter;
  return work();
}

/** Returns the first `limit` messages of one conversation that show the whole query, in full. */
export function searchMessagesInSubChat(request: {
  subChatId: string;
  query: string;
  limit?: number;
}): StoredMessage[] {
  const { subChatId, query, limit = 100 } = request;
  return readTransaction(() => {
    assertSubChatIdentityAccess(subChatId);
    const found = findInSubChat(subChatId, query, Math.min(Math.max(limit, 1), 300));
    return readHistoryWindow(found, 'raw');
  });
}

/** Returns the ids of all those messages. Unlike the messages themselves, they are small enough for each keystroke. */
export function listMatchesInSubChat(subChatId: string, query: string): string[] {
  assertSubChatIdentityAccess(subChatId);
  return findInSubChat(subChatId, query).map(({ messageId }) => messageId);
}

function findInSubChat(subChatId: string, query: string, limit = Infinity): MessageHeader[] {
  const found: MessageHeader[] = [];
  if (!query.trim()) return found;
  const isMatch = createPhraseTest(query);
  const messages = prepared<MessageHeader & { text: string }>(
    `SELECT ${headerColumns}, ${searchableTextSql()} AS text FROM messages
     WHERE sub_chat_id = $subChatId AND ${searchableBytesSql} > 0 ORDER BY sequence`,
  );
  for (const { text, ...header } of messages.iterate({ subChatId })) {
    if (isMatch(text)) found.push(header);
    if (found.length >= limit) break;
  }
  return found;
}
