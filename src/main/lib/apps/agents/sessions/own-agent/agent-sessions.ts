import { randomUUID } from 'node:crypto';
import type Database from 'better-sqlite3';
import { isGeneratedJsonValue } from '#shared/apps/descriptors/schema-descriptors.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { canonicalJson } from '#shared/json.ts';
import { invalidRequest } from '../../capability-requests.ts';
import type { AgentAcceptanceSnapshot } from '../../response-model.ts';
import { parseSessionRow, sessionColumnList, type StoredAgentSession } from '../../stored-rows.ts';

const defaultPageSize = 20;
const maxPageSize = 100;

/** A conversation that an application has with its own agent. */
export interface AppAgentSession extends StoredAgentSession {
  readonly kind: 'agentDock';
}

interface NewSession {
  readonly id?: string;
  readonly agent: AgentAcceptanceSnapshot;
  readonly state: unknown;
  readonly projectId?: string;
  /** The task beside which the application has created the session. */
  readonly parentChatId?: string;
}

interface SessionRevision {
  readonly sessionId: string;
  readonly expectedRevision: number;
}

/** The sessions of one application, in its own database. Every change names the revision that it changes. */
export class AgentSessionService {
  readonly #database: Database.Database;

  constructor(database: Database.Database) {
    this.#database = database;
  }

  create({
    id = randomUUID(),
    agent,
    state,
    projectId,
    parentChatId,
  }: NewSession): AppAgentSession {
    const now = new Date().toISOString();
    this.#database
      .prepare(
        `INSERT INTO agent_sessions (
           id, kind, agent_id, agent_version, agent_spec_digest, project_id, status, state_json,
           revision, created_at, updated_at, parent_chat_id
         ) VALUES (?, 'agentDock', ?, ?, ?, ?, 'active', ?, 1, ?, ?, ?)`,
      )
      .run(
        id,
        ...toAgentColumns(agent),
        projectId ?? null,
        toStateJson(state),
        now,
        now,
        parentChatId ?? null,
      );
    return this.require(id);
  }

  /** Returns the sessions after the given one, the newest first. */
  list({
    limit = defaultPageSize,
    startingAfter,
  }: { readonly limit?: number; readonly startingAfter?: string } = {}): {
    readonly data: readonly AppAgentSession[];
    readonly hasMore: boolean;
  } {
    if (!Number.isSafeInteger(limit) || limit < 1 || limit > maxPageSize) {
      throw invalidRequest(`limit must be between 1 and ${maxPageSize}`, 'limit');
    }
    const cursor = startingAfter === undefined ? undefined : this.retrieve(startingAfter);
    if (startingAfter !== undefined && !cursor) {
      throw invalidRequest('Session cursor does not belong to this list', 'startingAfter');
    }
    const rows = this.#database
      .prepare(
        `SELECT ${sessionColumnList} FROM agent_sessions
         WHERE kind = 'agentDock' AND (? IS NULL OR (created_at, id) < (?, ?))
         ORDER BY created_at DESC, id DESC LIMIT ?`,
      )
      .all(startingAfter ?? null, cursor?.createdAt ?? '', cursor?.id ?? '', limit + 1);
    return { data: rows.slice(0, limit).map(readSession), hasMore: rows.length > limit };
  }

  retrieve(sessionId: string): AppAgentSession | undefined {
    const row = this.#database
      .prepare(
        `SELECT ${sessionColumnList} FROM agent_sessions WHERE id = ? AND kind = 'agentDock'`,
      )
      .get(sessionId);
    return row === undefined ? undefined : readSession(row);
  }

  require(sessionId: string): AppAgentSession {
    const session = this.retrieve(sessionId);
    if (session) return session;
    const options = { param: 'sessionId' };
    throw new AgentCapabilityError('SESSION_NOT_FOUND', 'Session not found', options);
  }

  /** Replaces what the application keeps with the session. */
  update({ state, ...revision }: SessionRevision & { readonly state: unknown }): AppAgentSession {
    return this.#advance(revision, 'state_json = ?', toStateJson(state));
  }

  /** Lets another version of the agent answer from now on. */
  acceptAgent({
    agent,
    ...revision
  }: SessionRevision & { readonly agent: AgentAcceptanceSnapshot }): AppAgentSession {
    const change = 'agent_id = ?, agent_version = ?, agent_spec_digest = ?';
    return this.#advance(revision, change, ...toAgentColumns(agent));
  }

  #advance(
    { sessionId, expectedRevision }: SessionRevision,
    change: string,
    ...values: (string | null)[]
  ): AppAgentSession {
    this.require(sessionId);
    const { changes } = this.#database
      .prepare(
        `UPDATE agent_sessions SET ${change}, revision = revision + 1, updated_at = ?
         WHERE id = ? AND revision = ?`,
      )
      .run(...values, new Date().toISOString(), sessionId, expectedRevision);
    if (changes === 0) throw revisionChanged();
    return this.require(sessionId);
  }

  /** Deletes a session. Its responses are deleted later, because somebody may still read them. */
  delete({ sessionId, expectedRevision }: SessionRevision): void {
    const remove = this.#database.transaction(() => {
      this.assertDeletable({ sessionId, expectedRevision });
      for (const query of [
        'DELETE FROM agent_session_inputs WHERE scope_key = ?',
        'DELETE FROM session_reminder_slots WHERE session_id = ?',
        'DELETE FROM agent_sessions WHERE id = ?',
      ]) {
        this.#database.prepare(query).run(sessionId);
      }
    });
    remove.immediate();
  }

  /** Throws if the session has changed, if it answers, or if it has a message to answer. */
  assertDeletable({ sessionId, expectedRevision }: SessionRevision): void {
    const { revision } = this.require(sessionId);
    if (this.hasActiveResponse(sessionId) || this.hasPendingInput(sessionId)) {
      const message = 'Agent Session has an accepted pending Input or an active Response';
      throw new AgentCapabilityError('SESSION_BUSY', message, { param: 'sessionId' });
    }
    if (revision !== expectedRevision) throw revisionChanged();
  }

  /** Tests whether a message waits for the session's agent. */
  hasPendingInput(sessionId: string): boolean {
    return this.#exists(
      "SELECT 1 FROM agent_session_inputs WHERE scope_key = ? AND status = 'pending'",
      sessionId,
    );
  }

  hasActiveResponse(sessionId: string): boolean {
    return this.#exists(
      `SELECT 1 FROM agent_responses WHERE app_session_id = ? AND scope_kind = 'app_session'
       AND status NOT IN ('completed', 'failed', 'cancelled', 'incomplete')`,
      sessionId,
    );
  }

  #exists(query: string, sessionId: string): boolean {
    return this.#database.prepare(`${query} LIMIT 1`).get(sessionId) !== undefined;
  }

  /** Returns the sessions in which something was said, the newest first. */
  historySessionIds(): readonly string[] {
    return this.#database
      .prepare<[], string>(
        `SELECT id FROM agent_sessions AS session WHERE kind = 'agentDock' AND EXISTS (
           SELECT 1 FROM agent_responses WHERE app_session_id = session.id
         ) ORDER BY created_at DESC, id DESC`,
      )
      .pluck()
      .all();
  }
}

function readSession(row: unknown): AppAgentSession {
  return Object.freeze({ kind: 'agentDock', ...parseSessionRow(row, 'Agent Session') });
}

function toAgentColumns(agent: AgentAcceptanceSnapshot): (string | null)[] {
  return agent.source === 'app' ? [agent.id, agent.version, agent.digest] : [null, null, null];
}

/** Returns what an application keeps with a session, as it is stored. */
export function toStateJson(state: unknown): string {
  if (isGeneratedJsonValue(state)) return canonicalJson(state);
  throw invalidRequest('state must be JSON', 'state');
}

function revisionChanged(): AgentCapabilityError {
  return new AgentCapabilityError('REVISION_CONFLICT', 'Agent Session revision changed');
}
