import type { ReplayableAgentEvent } from '#shared/apps/agents/response-events.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { AppAgentDatabases } from '../database/database-manager.ts';
import {
  type AgentResponse,
  type AgentResponseScope,
  agentResponseSchema,
  agentResponseStatuses,
  createAgentResponseOptionsFingerprint,
  decodeAgentResponseListCursor,
  encodeAgentResponseListCursor,
  isTerminalStatus,
} from '../response-model.ts';
import { type JournalLimits, LoadedResponse } from './loaded-response.ts';
import {
  insertEvents,
  type JournalEntry,
  readJournal,
  toJournalEntry,
} from './response-journal.ts';
import {
  parseResponseJson,
  readResponseRow,
  responseColumns,
  saveResponseInput,
  type StoredResponse,
  type StoredResponseRow,
  toResponseRow,
  writeResponseJson,
} from './response-rows.ts';
import { assertProjectedRunEvent, type ProjectedRunEvent } from './run-events.ts';

const defaultLimits: JournalLimits = {
  maxReplayableEventsPerResponse: 20_000,
  maxReplayableBytesPerResponse: 32 * 1024 * 1024,
};

/** An accepted request, so that its repetition gets the same response. */
export interface Admission {
  readonly idempotencyKey: string;
  readonly requestDigest: string;
}

interface NewResponse extends StoredResponse {
  /** Absent if the user has asked. */
  readonly admission?: Admission;
}

export interface ResponsePage {
  readonly data: readonly AgentResponse[];
  readonly hasMore: boolean;
  readonly nextCursor?: string;
}

/**
 * The responses of applications' agents with their events. A response is read from its database when it is first used
 * and is then served from memory, until it has ended and nobody reads it.
 */
export class ResponseAdmissionRepository {
  readonly #forApp: AppAgentDatabases['forApp'];
  readonly #limits: JournalLimits;
  readonly #now: () => number;
  readonly #loaded = new Map<string, LoadedResponse>();

  constructor(
    { forApp }: AppAgentDatabases,
    { limits = defaultLimits, now = Date.now }: { limits?: JournalLimits; now?: () => number } = {},
  ) {
    this.#forApp = forApp;
    this.#limits = limits;
    this.#now = now;
  }

  /**
   * Stores a new response with its first event and its admission, all or nothing. `alongside` joins the transaction.
   */
  create({ scope, target, response, admission }: NewResponse, alongside?: () => void): void {
    const database = this.#forApp(scope.appId);
    const created: ReplayableAgentEvent = {
      delivery: 'replayable',
      responseId: response.id,
      sequenceNumber: 1,
      createdAt: response.createdAt,
      type: 'response.created',
      payload: { response },
    };
    const entry = toJournalEntry(created, null);
    const row = toResponseRow({ scope, target, response });
    const columns = Object.keys(row);
    database
      .transaction(() => {
        const names = columns.map((column) => `@${column}`).join(', ');
        database
          .prepare(`INSERT INTO agent_responses (${columns.join(', ')}) VALUES (${names})`)
          .run(row);
        saveResponseInput(database, response);
        insertEvents(database, response.id, [entry]);
        if (admission) {
          database
            .prepare(
              `INSERT INTO agent_session_admissions (idempotency_key, scope_key, response_id, request_digest)
               VALUES (?, ?, ?, ?)`,
            )
            .run(admission.idempotencyKey, scope.key, response.id, admission.requestDigest);
        }
        alongside?.();
      })
      .immediate();
    this.#install({ scope, target, response }, [entry]);
  }

  retrieveAcceptedAdmission(
    appId: string,
    idempotencyKey: string,
  ): { response: AgentResponse; requestDigest: string; optionsFingerprint: string } | undefined {
    const admission = this.#forApp(appId)
      .prepare<[string], { responseId: string; requestDigest: string }>(
        `SELECT response_id AS responseId, request_digest AS requestDigest
         FROM agent_session_admissions WHERE idempotency_key = ?`,
      )
      .get(idempotencyKey);
    if (!admission) return undefined;
    const stored = this.find(appId, admission.responseId);
    if (!stored) {
      const message = 'Accepted Response source parameters are unavailable';
      throw new AgentCapabilityError('STORAGE_CORRUPTED', message);
    }
    const { context, contentRefs } = stored.response;
    return {
      response: stored.response,
      requestDigest: admission.requestDigest,
      optionsFingerprint: createAgentResponseOptionsFingerprint(context, contentRefs),
    };
  }

  /** Returns a response in its current state. Throws `STORAGE_CORRUPTED` if it is damaged. */
  find(appId: string, responseId: string): StoredResponse | undefined {
    const loaded = this.#loaded.get(responseId);
    if (loaded) return loaded.scope.appId === appId ? loaded : undefined;
    const row = this.#forApp(appId)
      .prepare<[string], StoredResponseRow>(
        `SELECT ${responseColumns} FROM agent_responses WHERE id = ? AND scope_kind = 'app_session'`,
      )
      .get(responseId);
    return row && readResponseRow(row);
  }

  /** Reads a response with its events into memory. Throws `STORAGE_CORRUPTED` if one of them is damaged. */
  ensureLoaded(appId: string, responseId: string): StoredResponse {
    return this.#require(appId, responseId);
  }

  /** Returns the first event after the given number, if there is one yet. */
  readNext(
    appId: string,
    responseId: string,
    afterSequence: number,
  ): ReturnType<LoadedResponse['readNext']> {
    return this.#require(appId, responseId).readNext(afterSequence);
  }

  /** Resolves as soon as the response has another version than the given one. */
  async waitForChange(
    appId: string,
    responseId: string,
    version: number,
    signal: AbortSignal,
  ): Promise<'changed' | 'aborted'> {
    return this.#require(appId, responseId).waitForChange(version, signal);
  }

  /** Resolves once the event of the run is stored, or cannot be any more. */
  async waitForSourceEvent(
    appId: string,
    responseId: string,
    sourceEventId: string,
    signal: AbortSignal,
  ): Promise<'journaled' | 'unavailable' | 'aborted'> {
    return this.#require(appId, responseId).waitForSourceEvent(sourceEventId, signal);
  }

  hasSourceEvent(appId: string, responseId: string, sourceEventId: string): boolean {
    return this.#require(appId, responseId).hasSourceEvent(sourceEventId);
  }

  isTerminal(appId: string, responseId: string): boolean {
    return this.#require(appId, responseId).isTerminal;
  }

  /**
   * Stores what an event of the run has changed, and deletes the oldest events beyond the limits. `alongside` joins the
   * transaction.
   */
  append(
    appId: string,
    sourceEventId: string,
    projected: ProjectedRunEvent,
    alongside?: () => void,
  ): void {
    const { response, events, forkCheckpoint } = projected;
    const loaded = this.#require(appId, response.id);
    const expected = loaded.response.latestSequenceNumber;
    const added = events.map((event) => toJournalEntry(event, sourceEventId));
    assertProjectedRunEvent(projected, loaded.response);
    const dropped = loaded.countExpired(added, this.#limits);
    const database = this.#forApp(appId);
    const updatedAt = this.#now();
    database
      .transaction(() => {
        const { changes } = database
          .prepare(
            `UPDATE agent_responses SET status = ?, latest_sequence_number = ?, response_json = ?, completed_at = ?,
               updated_at = ?
             WHERE id = ? AND latest_sequence_number = ?`,
          )
          .run(
            response.status,
            response.latestSequenceNumber,
            writeResponseJson(response, forkCheckpoint === undefined ? {} : { forkCheckpoint }),
            response.completedAt ? Date.parse(response.completedAt) : null,
            updatedAt,
            response.id,
            expected,
          );
        if (changes !== 1) {
          // What is stored holds, and is read again.
          this.evictRecord(response.id);
          throw new Error(`Agent Response has changed elsewhere: ${response.id}`);
        }
        if (response.input !== loaded.response.input) saveResponseInput(database, response);
        insertEvents(database, response.id, added);
        if (dropped > 0) {
          const kept = loaded.eventCount + added.length - dropped;
          database
            .prepare(
              'DELETE FROM agent_response_events WHERE response_id = ? AND sequence_number BETWEEN 1 AND ?',
            )
            .run(response.id, response.latestSequenceNumber - kept);
        }
        alongside?.();
      })
      .immediate();
    loaded.append(response, sourceEventId, { added, dropped });
  }

  /** Replaces the input of a response that has not started. */
  updateQueuedInput(appId: string, responseId: string, input: AgentResponse['input']): void {
    const loaded = this.#require(appId, responseId);
    if (loaded.response.status !== 'queued') throw new Error('Agent Response has started');
    const response = agentResponseSchema.parse({ ...loaded.response, input });
    saveResponseInput(this.#forApp(appId), response);
    loaded.replace(response);
  }

  /** Wakes the readers that wait for the response. */
  notifyChange(responseId: string): void {
    this.#loaded.get(responseId)?.notifyChange();
  }

  /** Marks a response whose new events cannot be read or stored. The next stored event removes the mark. */
  markUnavailable(responseId: string): void {
    this.#loaded.get(responseId)?.markUnavailable();
  }

  /**
   * Returns the responses of an application, or of one of its sessions, that have not ended: the running ones, and then
   * those that wait in their order.
   */
  listNonterminalResponseIds(appId: string, appSessionId: string | null = null): string[] {
    return this.#forApp(appId)
      .prepare<{ appSessionId: string | null }, string>(
        `SELECT id FROM agent_responses
         WHERE scope_kind = 'app_session' AND status NOT IN (${terminalStatusList})
           AND app_session_id = coalesce($appSessionId, app_session_id)
         ORDER BY status = 'queued', response_json ->> '$.queuePosition' NULLS LAST, created_at, rowid`,
      )
      .pluck()
      .all({ appSessionId });
  }

  /** Deletes everything that was asked and answered in a session. */
  deleteSession({ appId, appSessionId }: Pick<AgentResponseScope, 'appId' | 'appSessionId'>): void {
    const database = this.#forApp(appId);
    database
      .transaction(() => {
        for (const query of [
          'DELETE FROM agent_responses WHERE app_session_id = ?',
          'DELETE FROM agent_session_inputs WHERE scope_key = ?',
          'UPDATE agent_session_management SET summary_json = NULL WHERE session_id = ?',
        ]) {
          database.prepare(query).run(appSessionId);
        }
      })
      .immediate();
    for (const [responseId, { scope }] of Array.from(this.#loaded)) {
      if (scope.appId === appId && scope.appSessionId === appSessionId)
        this.evictRecord(responseId);
    }
  }

  /** Returns a page of a session's responses. Throws a plain error if the cursor is not one of ours. */
  listAppSession(
    { appId, appSessionId }: Pick<AgentResponseScope, 'appId' | 'appSessionId'>,
    {
      order = 'desc',
      startingAfter,
      limit,
    }: { order?: 'asc' | 'desc'; startingAfter?: string; limit: number },
  ): ResponsePage {
    const [direction, sign] = order === 'asc' ? ['ASC', '>'] : ['DESC', '<'];
    const after =
      startingAfter === undefined ? undefined : decodeAgentResponseListCursor(startingAfter);
    const rows = this.#forApp(appId)
      .prepare<unknown[], StoredResponseRow>(
        `SELECT ${responseColumns} FROM agent_responses
         WHERE app_session_id = ? AND scope_kind = 'app_session'
           ${after ? `AND (created_at, id) ${sign} (?, ?)` : ''}
         ORDER BY created_at ${direction}, id ${direction} LIMIT ?`,
      )
      .all(appSessionId, ...(after ? [Date.parse(after.createdAt), after.id] : []), limit + 1);
    const hasMore = rows.length > limit;
    const page = rows.slice(0, limit);
    const last = page.at(-1);
    const cursor = last && { id: last.id, createdAt: new Date(last.created_at).toISOString() };
    return {
      data: page.flatMap(readListed),
      hasMore,
      ...(hasMore && cursor && { nextCursor: encodeAgentResponseListCursor(cursor) }),
    };
  }

  /** Keeps a damaged response apart, so that it neither runs nor blocks its session. */
  setAside(appId: string, responseId: string): void {
    this.evictRecord(responseId);
    this.#forApp(appId)
      .prepare(`UPDATE agent_responses SET scope_kind = 'damaged' WHERE id = ?`)
      .run(responseId);
  }

  /** Forgets a response that has ended, unless a reader waits for it. It can be loaded again. */
  release(responseId: string): void {
    const loaded = this.#loaded.get(responseId);
    if (loaded?.isTerminal && !loaded.hasWaiters) this.#loaded.delete(responseId);
  }

  evictRecord(responseId: string): void {
    const loaded = this.#loaded.get(responseId);
    this.#loaded.delete(responseId);
    loaded?.evict();
  }

  reset(): void {
    for (const responseId of Array.from(this.#loaded.keys())) this.evictRecord(responseId);
  }

  #require(appId: string, responseId: string): LoadedResponse {
    const stored = this.find(appId, responseId);
    if (!stored) {
      const message = 'Agent Response was not found';
      throw new AgentCapabilityError('RESPONSE_NOT_FOUND', message, { param: 'responseId' });
    }
    const loaded = this.#loaded.get(responseId);
    return loaded ?? this.#install(stored, readJournal(this.#forApp(appId), stored.response));
  }

  #install(stored: StoredResponse, entries: readonly JournalEntry[]): LoadedResponse {
    const loaded = new LoadedResponse(stored, entries);
    this.#loaded.set(stored.response.id, loaded);
    return loaded;
  }
}

/** A damaged response is left out, so that the others stay readable. */
function readListed(row: StoredResponseRow): AgentResponse[] {
  try {
    return [parseResponseJson(row).response];
  } catch {
    return [];
  }
}

/** The states in which a response has ended, for a query. */
export const terminalStatusList = agentResponseStatuses
  .filter(isTerminalStatus)
  .map((status) => `'${status}'`)
  .join(', ');
