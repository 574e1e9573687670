import type Database from 'better-sqlite3';
import * as z from 'zod';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { parseJson } from '#shared/json.ts';
import { toStorageError } from '../../database/agent-database.ts';
import { type AgentResponseStatus, isTerminalStatus } from '../../response-model.ts';
import { readStoredAgentAcceptance } from '../../stored-rows.ts';
import { invalidRequest } from '../../capability-requests.ts';
import {
  applyUpdates,
  type ManagedSessions,
  type ManagementEntry,
  type ManagementUpdateResult,
} from './managed-sessions.ts';
import {
  decodeCursor,
  encodeCursor,
  type ManagementListQuery,
  type ManagementChange,
} from './requests.ts';
import { readResponseEvidence } from './response-evidence.ts';
import { entries, type EntryRow, viewConditions } from './session-entries.ts';
import {
  assertSummarizes,
  collectEvidence,
  describeActivity,
  readSessionSummary,
  readStoredSummary,
  type SessionSummary,
  summarizedResponses,
  type SummarySource,
} from './summaries.ts';

/** Returns the name that a session has got, or undefined. Its conversation may have another one by now. */
export function readSessionTitle(
  database: Database.Database,
  sessionId: string,
): string | undefined {
  const title = database
    .prepare<[string], string | null>(
      'SELECT title FROM agent_session_management WHERE session_id = ?',
    )
    .pluck()
    .get(sessionId);
  return title ?? undefined;
}

/** Names a new session. Does nothing if the session is already listed under a name of its own. */
export function nameNewSession(
  database: Database.Database,
  sessionId: string,
  title: string,
): void {
  database
    .prepare(
      `INSERT INTO agent_session_management (session_id, title) VALUES (?, ?)
       ON CONFLICT DO NOTHING`,
    )
    .run(sessionId, title);
}

const cursorSchema = z.strictObject({
  version: z.literal(4),
  scope: z.string(),
  sortGroup: z.union([z.literal(0), z.literal(1)]),
  id: z.string().min(1),
  sortValue: z.int(),
  createdAt: z.string().refine((value) => !Number.isNaN(Date.parse(value))),
});

/** `chatId` and `subChatId` are null until the agent was asked something. */
interface SessionConversation {
  readonly id: string;
  readonly title: string | null;
  readonly chatId: string | null;
  readonly subChatId: string | null;
}

interface SourceRow {
  readonly id: string;
  readonly status: AgentResponseStatus;
  readonly latest_sequence_number: number;
}

interface Options {
  readonly onChanged?: (sessionId: string) => void;
  /** Returns the name of a conversation, which the user may have changed. */
  readonly readChatName?: (chatId: string) => string | undefined;
  /** Returns the conversations with answers that the user has not read. By default, only the application knows that. */
  readonly getUnreadChatIds?: () => ReadonlySet<string>;
}

/** How an application lists the sessions of its own agent. */
export class SessionManagementRepository implements ManagedSessions {
  readonly #database: Database.Database;
  readonly #appId: string;
  readonly #options: Options;

  constructor(database: Database.Database, appId: string, options: Options = {}) {
    this.#database = database;
    this.#appId = appId;
    this.#options = options;
  }

  /** Lists the sessions of a view. `draftSessionIds` names those in which the user has begun to write something. */
  list(
    query: ManagementListQuery,
    draftSessionIds: readonly string[] = [],
  ): { readonly data: readonly ManagementEntry[]; readonly nextCursor: string | null } {
    const { view, agentId, cursor, limit } = query;
    const after = cursor === undefined ? undefined : this.decodeCursor(cursor, query);
    const rows = this.#database
      .prepare<object, EntryRow>(
        `${entries}
         WHERE ${viewConditions[view]} AND ($agentId IS NULL OR agent_id = $agentId)
           AND ($id IS NULL OR (sort_group, sort_value) > ($sortGroup, $sortValue)
             OR ((sort_group, sort_value) = ($sortGroup, $sortValue) AND (created_at, id) < ($createdAt, $id)))
         ORDER BY sort_group, sort_value, created_at DESC, id DESC LIMIT $count`,
      )
      .all({
        ...this.#entryParams(draftSessionIds),
        agentId: agentId ?? null,
        id: after?.id ?? null,
        sortGroup: after?.sortGroup ?? null,
        sortValue: after?.sortValue ?? null,
        createdAt: after?.createdAt ?? null,
        count: limit + 1,
      });
    const page = rows.slice(0, limit);
    const last = rows.length > limit ? page.at(-1) : undefined;
    return {
      data: page.map((row) => this.#toEntry(row)),
      nextCursor: last ? this.encodeCursor(last, query) : null,
    };
  }

  encodeCursor(
    { sort_group: sortGroup, id, sort_value: sortValue, created_at: createdAt }: EntryRow,
    query: ManagementListQuery,
  ): string {
    const scope = this.cursorScope(query);
    return encodeCursor({ version: 4, scope, sortGroup, id, sortValue, createdAt });
  }

  decodeCursor(cursor: string, query: ManagementListQuery): z.infer<typeof cursorSchema> {
    const place = decodeCursor(cursorSchema, cursor);
    if (place?.scope === this.cursorScope(query)) return place;
    throw invalidRequest('Session management cursor is invalid for this query', 'cursor');
  }

  /** Returns the text that binds a cursor to its list. */
  cursorScope({ view, agentId }: Pick<ManagementListQuery, 'view' | 'agentId'>): string {
    return JSON.stringify([this.#appId, view, agentId ?? null]);
  }

  retrieve(sessionId: string): ManagementEntry | null {
    const row = this.#database
      .prepare<object, EntryRow>(`${entries} WHERE id = $id`)
      .get({ ...this.#entryParams(), id: sessionId });
    return row ? this.#toEntry(row) : null;
  }

  require(sessionId: string): ManagementEntry {
    const entry = this.retrieve(sessionId);
    if (entry) return entry;
    const options = { param: 'sessionId' };
    throw new AgentCapabilityError('SESSION_NOT_FOUND', 'Session not found', options);
  }

  batchUpdate(updates: readonly ManagementChange[]): readonly ManagementUpdateResult[] {
    const results = this.#write(() =>
      applyUpdates(
        updates,
        (sessionId) => this.retrieve(sessionId),
        (update) => this.#update(update),
      ),
    );
    for (const { sessionId, entry } of results) if (entry) this.#options.onChanged?.(sessionId);
    return results;
  }

  markRead(sessionId: string, activityVersion: string): ManagementEntry {
    const isStored = this.#write(() => {
      const { activity } = this.require(sessionId);
      if (!activity?.unread || activity.version !== activityVersion) return false;
      this.#upsert(sessionId, 'read_activity_version', activityVersion);
      return true;
    });
    // An application may answer each change with another receipt.
    if (isStored) this.#options.onChanged?.(sessionId);
    return this.require(sessionId);
  }

  readSummarySource(sessionId: string): SummarySource | null {
    const { summary: previousSummary } = this.require(sessionId);
    const rows = this.sourceRows(sessionId);
    const [latest] = rows;
    if (!latest || !isTerminalStatus(latest.status)) return null;
    return {
      sourceVersion: canonicalJsonDigest(rows),
      sourceResponseId: latest.id,
      previousSummary,
      evidence: collectEvidence(rows, ({ id }) => readResponseEvidence(this.#database, id)),
    };
  }

  saveSummary(
    sessionId: string,
    sourceVersion: string,
    summary: SessionSummary,
  ): ManagementEntry | null {
    const checked = readSessionSummary(summary);
    const isStored = this.#write(() => {
      this.require(sessionId);
      const rows = this.sourceRows(sessionId);
      const [latest] = rows;
      if (!latest || !isTerminalStatus(latest.status)) return false;
      if (canonicalJsonDigest(rows) !== sourceVersion) return false;
      assertSummarizes(checked, { sourceVersion, sourceResponseId: latest.id });
      this.#upsert(sessionId, 'summary_json', JSON.stringify(checked));
      return true;
    });
    if (!isStored) return null;
    this.#options.onChanged?.(sessionId);
    return this.require(sessionId);
  }

  /** Returns the latest responses, the newest first. Their digest is the version of a summary's source. */
  sourceRows(sessionId: string): readonly SourceRow[] {
    return this.#database
      .prepare<unknown[], SourceRow>(
        `SELECT id, status, latest_sequence_number FROM agent_responses
         WHERE app_id = ? AND app_session_id = ? AND scope_kind = 'app_session'
         ORDER BY created_at DESC, id DESC LIMIT ?`,
      )
      .all(this.#appId, sessionId, summarizedResponses);
  }

  readPinOrder(): readonly string[] {
    return this.#database
      .prepare<[], string>(
        `SELECT session_id FROM agent_session_management WHERE pin_position IS NOT NULL
         ORDER BY pin_position, session_id`,
      )
      .pluck()
      .all();
  }

  /** Gives the pinned sessions the order of the list. */
  reindexPinnedOrder(sessionIds: readonly string[]): void {
    const read = this.#database.prepare<[string, number], { revision: number }>(
      `SELECT revision FROM agent_session_management
       WHERE session_id = ? AND pin_position IS NOT NULL AND pin_position <> ?`,
    );
    const move = this.#database.prepare(
      'UPDATE agent_session_management SET pin_position = ?, revision = ? WHERE session_id = ?',
    );
    this.#write(() => {
      for (const [position, sessionId] of sessionIds.entries()) {
        const row = read.get(sessionId, position);
        if (row) move.run(position, nextRevision(row.revision), sessionId);
      }
    });
  }

  /** Returns one session or all by name, with the tasks in which their conversations run. */
  listConversations(sessionId: string | null = null): readonly SessionConversation[] {
    return this.#database
      .prepare<object, SessionConversation>(
        `SELECT session.id, title, latest.chat_id AS chatId, latest.sub_chat_id AS subChatId
         FROM agent_sessions AS session
         LEFT JOIN agent_session_management ON session_id = session.id
         LEFT JOIN agent_responses AS latest ON latest.id = (
           SELECT id FROM agent_responses
           WHERE app_session_id = session.id AND app_id = $appId AND scope_kind = 'app_session'
           ORDER BY created_at DESC, id DESC LIMIT 1
         ) WHERE kind = 'agentDock' AND session.id = coalesce($sessionId, session.id)
         ORDER BY session.created_at DESC`,
      )
      .all({ appId: this.#appId, sessionId })
      .map((session) => ({ ...session, title: this.#readTitle(session.title, session.chatId) }));
  }

  #entryParams(draftSessionIds: readonly string[] = []): object {
    const unread = this.#options.getUnreadChatIds?.();
    return {
      appId: this.#appId,
      drafts: JSON.stringify(draftSessionIds),
      unreadChats: unread ? JSON.stringify([...unread]) : null,
    };
  }

  #readTitle(title: string | null, chatId: string | null): string | null {
    return (chatId !== null && this.#options.readChatName?.(chatId)) || title;
  }

  #update({ sessionId, expectedRevision, title, ...change }: ManagementChange): void {
    const entry = this.require(sessionId);
    const { pinned = entry.pinned, archived = entry.archivedAt !== null } = change;
    const now = new Date().toISOString();
    const order = this.readPinOrder();
    const isMoved = pinned !== entry.pinned;
    this.#database
      .prepare('INSERT OR IGNORE INTO agent_session_management (session_id) VALUES (?)')
      .run(sessionId);
    this.#database
      .prepare(
        `UPDATE agent_session_management SET pinned_at = ?, archived_at = ?, revision = ?,
           title = iif(?, ?, title), pin_position = iif(?, ?, pin_position) WHERE session_id = ?`,
      )
      .run(
        pinned ? (entry.pinnedAt ?? now) : null,
        archived ? (entry.archivedAt ?? now) : null,
        nextRevision(expectedRevision),
        Number(title !== undefined),
        title?.trim() ?? null,
        Number(isMoved),
        pinned ? 0 : null,
        sessionId,
      );
    if (isMoved) {
      const others = order.filter((id) => id !== sessionId);
      this.reindexPinnedOrder(pinned ? [sessionId, ...others] : others);
    }
  }

  #upsert(
    sessionId: string,
    column: 'read_activity_version' | 'summary_json',
    value: string,
  ): void {
    this.#database
      .prepare(
        `INSERT INTO agent_session_management (session_id, ${column}) VALUES (?, ?)
         ON CONFLICT (session_id) DO UPDATE SET ${column} = excluded.${column}`,
      )
      .run(sessionId, value);
  }

  #write<Result>(work: () => Result): Result {
    try {
      return this.#database.transaction(work).immediate();
    } catch (error) {
      throw toStorageError(error);
    }
  }

  #toEntry(row: EntryRow): ManagementEntry {
    const { summary_json: summaryJson, response_id: responseId, completed_at: completedAt } = row;
    const summary =
      summaryJson === null
        ? null
        : readStoredSummary(parseJson(summaryJson), 'Stored Session summary is invalid');
    const latest = responseId !== null && {
      id: responseId,
      status: row.response_status,
      hasQuestion: row.has_question === 1,
    };
    return Object.freeze({
      id: row.id,
      kind: 'agentDock',
      agent: readStoredAgentAcceptance({ ...row }, 'Agent Session'),
      title: this.#readTitle(row.title, row.chat_id),
      status: row.status,
      createdAt: row.created_at,
      lastActivityAt: new Date(row.last_activity).toISOString(),
      lastResponseCompletedAt: completedAt === null ? null : new Date(completedAt).toISOString(),
      managementRevision: row.revision,
      pinned: row.pinned_at !== null,
      pinnedAt: row.pinned_at,
      archivedAt: row.archived_at,
      summary,
      summaryStale:
        summary !== null && summary.sourceVersion !== canonicalJsonDigest(this.sourceRows(row.id)),
      activity: latest
        ? describeActivity(latest, row.activity_version, row.read_activity_version)
        : null,
      hasContent: row.has_content === 1,
    });
  }
}

function nextRevision(revision: number): number {
  if (Number.isSafeInteger(revision + 1)) return revision + 1;
  const message = 'Session management revision is exhausted';
  throw new AgentCapabilityError('REVISION_CONFLICT', message);
}
