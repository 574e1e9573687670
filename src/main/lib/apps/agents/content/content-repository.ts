import { randomUUID } from 'node:crypto';
import type Database from 'better-sqlite3';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { AgentContent, AgentContentInput } from '#shared/messages/agent-content-records.ts';
import type { AgentContentRef } from '../response-model.ts';
import {
  type ContentRow,
  contentFromRow,
  materializeSessionContent,
  type SessionContentReference,
} from './content-database.ts';

const defaultPageSize = 20;
const maxStoredBytes = 100 * 1024 * 1024;
/** Keeps an application from storing content without end that is empty. */
const rowBytes = 500;

/** What an application lists of its content. The content itself can be large. */
export type AgentContentSummary = Omit<AgentContent, 'content'>;

export interface ContentPage {
  readonly data: readonly AgentContentSummary[];
  readonly hasMore: boolean;
}

/** The versions that were handed to the agent of a session. */
export interface ContentReceipt {
  readonly sessionId: string;
  /** The revision of the snapshot that they were read from. */
  readonly revision: number;
  readonly references: readonly { readonly referenceId: string; readonly version: string }[];
}

/** What applications let agents read, and to which sessions it is attached. */
export class AgentContentRepository {
  readonly #connection: Database.Database;
  readonly #assertCurrent: () => void;

  constructor(connection: Database.Database, assertCurrent: () => void) {
    this.#connection = connection;
    this.#assertCurrent = assertCurrent;
  }

  /** Commits the work only if the caller is still current at its end. */
  transaction<Result>(work: () => Result): Result {
    return this.#connection
      .transaction(() => {
        const result = work();
        this.#assertCurrent();
        return result;
      })
      .immediate();
  }

  /** Returns the content after the cursor, which is an id. With a session, only what is attached to it. */
  list(
    appId: string,
    {
      sessionId,
      cursor = '',
      limit = defaultPageSize,
    }: { readonly sessionId?: string; readonly cursor?: string; readonly limit?: number },
  ): ContentPage {
    const rows = this.#connection
      .prepare<unknown[], ContentRow>(
        `SELECT id, version, title, 'null' AS content_json, created_at, updated_at
         FROM content_resources WHERE app_id = ? AND id > ? AND (? IS NULL OR EXISTS (
           SELECT 1 FROM session_content_references AS reference
           WHERE reference.session_id = ? AND reference.app_id = content_resources.app_id
             AND content_id = id
         )) ORDER BY id LIMIT ?`,
      )
      .all(appId, cursor, sessionId ?? null, sessionId ?? null, limit + 1);
    const data = rows.slice(0, limit).map((row): AgentContentSummary => {
      const { content: _content, ...summary } = contentFromRow(row);
      return summary;
    });
    return { data, hasMore: rows.length > limit };
  }

  /** Stores content, and returns the sessions whose agents have to learn of it. */
  save(
    appId: string,
    id: string,
    { title, content }: AgentContentInput,
  ): { readonly version: string; readonly sessionIds: readonly string[] } {
    const version = canonicalJsonDigest({ title, content });
    const known = this.#connection
      .prepare<[string, string], string>(
        'SELECT version FROM content_resources WHERE app_id = ? AND id = ?',
      )
      .pluck()
      .get(appId, id);
    if (known === version) return { version, sessionIds: [] };
    const now = new Date().toISOString();
    this.#connection
      .prepare(
        `INSERT INTO content_resources VALUES (?, ?, ?, ?, ?, ?, ?)
         ON CONFLICT (app_id, id) DO UPDATE SET version = excluded.version,
           title = excluded.title, content_json = excluded.content_json,
           updated_at = excluded.updated_at`,
      )
      .run(appId, id, version, title, JSON.stringify(content), now, now);
    this.#assertRoom(appId);
    return { version, sessionIds: this.#materializeSessionsOf(appId, id) };
  }

  remove(appId: string, id: string): readonly string[] {
    const sessionIds = this.#findSessionsOf(appId, id);
    this.#connection
      .prepare('DELETE FROM content_resources WHERE app_id = ? AND id = ?')
      .run(appId, id);
    for (const sessionId of sessionIds) materializeSessionContent(this.#connection, sessionId);
    return sessionIds;
  }

  /** Attaches content to a session and detaches other content. Returns the ids for which that has changed something. */
  updateBindings(
    appId: string,
    sessionId: string,
    bind: readonly string[],
    unbind: readonly string[],
  ): { readonly bound: readonly string[]; readonly unbound: readonly string[] } {
    const exists = this.#connection.prepare(
      'SELECT 1 FROM content_resources WHERE app_id = ? AND id = ?',
    );
    const unknown = bind.find((id) => exists.get(appId, id) === undefined);
    if (unknown !== undefined) {
      const message = `Content "${unknown}" was not found`;
      throw new AgentCapabilityError('INVALID_REQUEST', message, { param: 'bind' });
    }
    const attach = this.#connection.prepare(
      'INSERT OR IGNORE INTO session_content_references VALUES (?, ?, ?, ?, NULL)',
    );
    const detach = this.#connection.prepare(
      'DELETE FROM session_content_references WHERE session_id = ? AND app_id = ? AND content_id = ?',
    );
    const bound = bind.filter((id) => attach.run(sessionId, appId, id, randomUUID()).changes > 0);
    const unbound = unbind.filter((id) => detach.run(sessionId, appId, id).changes > 0);
    if (bound.length > 0) this.#assertRoom(appId);
    if (bound.length > 0 || unbound.length > 0) {
      materializeSessionContent(this.#connection, sessionId);
    }
    return { bound, unbound };
  }

  /** Returns content in exactly the versions that a request names. Throws `INVALID_REQUEST` if one has changed. */
  readRequested(appId: string, refs: readonly AgentContentRef[]): readonly AgentContent[] {
    const find = this.#connection.prepare<[string, string, string], ContentRow>(
      'SELECT * FROM content_resources WHERE app_id = ? AND id = ? AND version = ?',
    );
    return refs.map(({ contentId, version }) => {
      const row = find.get(appId, contentId, version);
      if (row) return contentFromRow(row);
      const message = `Content "${contentId}" is not available in the requested version`;
      throw new AgentCapabilityError('INVALID_REQUEST', message, { param: 'contentRefs' });
    });
  }

  /** Returns what the agent of a session does not have yet, in its present version. */
  readPending(
    sessionId: string,
  ): { readonly contents: readonly AgentContent[]; readonly receipt: ContentReceipt } | undefined {
    const snapshot = this.#connection
      .prepare<[string], { revision: number; references_json: string }>(
        'SELECT revision, references_json FROM session_content_snapshots WHERE session_id = ?',
      )
      .get(sessionId);
    if (!snapshot) return undefined;
    const references = JSON.parse(snapshot.references_json) as SessionContentReference[];
    const pending = references.filter((reference) => reference.pending);
    if (pending.length === 0) return undefined;
    return {
      contents: pending.map(({ content }) => content),
      receipt: {
        sessionId,
        revision: snapshot.revision,
        references: pending.map(({ referenceId, content }) => ({
          referenceId,
          version: content.version,
        })),
      },
    };
  }

  /** Notes that an agent has received content. Returns whether that has changed the session's snapshot. */
  confirm({ sessionId, revision, references }: ContentReceipt): boolean {
    const known = this.#connection
      .prepare<[string], number>(
        'SELECT revision FROM session_content_snapshots WHERE session_id = ?',
      )
      .pluck()
      .get(sessionId);
    if (known === undefined || revision > known) return false;
    const update = this.#connection.prepare(
      `UPDATE session_content_references SET last_submitted_version = @version
       WHERE session_id = @sessionId AND reference_id = @referenceId
         AND last_submitted_version IS NOT @version`,
    );
    const changed = references.filter(
      ({ referenceId, version }) => update.run({ sessionId, referenceId, version }).changes > 0,
    );
    if (changed.length > 0) materializeSessionContent(this.#connection, sessionId);
    return changed.length > 0;
  }

  /** Notes that the agent of a session has forgotten what it has received. */
  forgetSubmitted(sessionId: string): void {
    const { changes } = this.#connection
      .prepare(
        `UPDATE session_content_references SET last_submitted_version = NULL
         WHERE session_id = ? AND last_submitted_version IS NOT NULL`,
      )
      .run(sessionId);
    if (changes > 0) materializeSessionContent(this.#connection, sessionId);
  }

  deleteSession(sessionId: string): void {
    for (const table of ['session_content_references', 'session_content_snapshots']) {
      this.#connection.prepare(`DELETE FROM ${table} WHERE session_id = ?`).run(sessionId);
    }
  }

  /** Counts content once more for each session that it is attached to, because each has a copy. */
  #assertRoom(appId: string): void {
    const size = this.#connection
      .prepare<[number, string], number>(
        `SELECT sum((? + octet_length(title) + octet_length(content_json)) * (1 + (
           SELECT count(*) FROM session_content_references AS reference
           WHERE reference.app_id = content_resources.app_id AND content_id = id
         ))) FROM content_resources WHERE app_id = ?`,
      )
      .pluck()
      .get(rowBytes, appId)!;
    if (size <= maxStoredBytes) return;
    const message =
      'The application has used the 100 MB that its content and the copies for its sessions may take';
    throw new AgentCapabilityError('STORAGE_UNAVAILABLE', message);
  }

  #materializeSessionsOf(appId: string, contentId: string): readonly string[] {
    const sessionIds = this.#findSessionsOf(appId, contentId);
    for (const sessionId of sessionIds) materializeSessionContent(this.#connection, sessionId);
    return sessionIds;
  }

  #findSessionsOf(appId: string, contentId: string): readonly string[] {
    return this.#connection
      .prepare<[string, string], string>(
        'SELECT session_id FROM session_content_references WHERE app_id = ? AND content_id = ?',
      )
      .pluck()
      .all(appId, contentId);
  }
}
