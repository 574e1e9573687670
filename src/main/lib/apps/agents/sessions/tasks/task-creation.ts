import { randomUUID } from 'node:crypto';
import type Database from 'better-sqlite3';
import type { ChatCreation } from '#main/lib/chat-sessions/lifecycle/chat-creation.ts';
import type { ExecutionIdentity } from '#main/lib/data/chats/agent-conversations/execution-conversations.ts';
import { awarenessDisabled } from '#main/lib/data/chats/core/chat-fields.ts';
import { ChatFields } from '#main/lib/data/chats/core/define-chat-field.ts';
import { listIncompleteChats } from '#main/lib/data/chats/incomplete-chats.ts';
import {
  deskComponentBinding,
  nativeManagement,
} from '#main/lib/data/chats/managed-conversations.ts';
import { getSubChatById } from '#main/lib/data/chats/read-chats.ts';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { AppScope } from '#shared/apps/installed-apps.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { canonicalJson, isRecord, parseJson } from '#shared/json.ts';
import type { AppAgentDatabaseManager } from '../../database/database-manager.ts';
import { toStateJson } from '../own-agent/agent-sessions.ts';
import { corrupted, isCommitted, notFound, readBinding, toIdentity } from './binding-rows.ts';
import { normalizeDeskComponentConversationBinding } from './component-binding.ts';
import type { NativeDeskSessionRepository, TaskSession } from './task-sessions.ts';

const notAccepted = '{}';
const maxTasksPerHour = 100;

export interface TaskSessionRequest {
  /** A repeated request gets the session that the first one has created. */
  readonly clientRequestId: string;
  /** What the application keeps with the session, or null. */
  readonly state: unknown;
  /** What the application has opened the session with. */
  readonly contributionId: string;
  readonly viewId?: string;
  /** Names the task. Without it, the first message does. */
  readonly title?: string;
}

/** What a new session is stored with, before its task exists. */
interface NewSession extends Pick<
  TaskSessionRequest,
  'clientRequestId' | 'state' | 'contributionId' | 'viewId'
> {
  readonly requestDigest: string;
  /** The session whose agent goes on in this one. */
  readonly copyOf?: string;
}

interface Deps {
  readonly databases: Pick<AppAgentDatabaseManager, 'forApp'>;
  readonly sessions: Pick<NativeDeskSessionRepository, 'retrieve' | 'accept'>;
  readonly creation: Pick<ChatCreation, 'createChat'>;
}

/**
 * Creates tasks for applications, each with a session in the application's database. A creation that a crash has cut off is
 * finished or removed when it is asked for again.
 */
export class TaskCreation {
  readonly #deps: Deps;
  readonly #requests = new KeyedMutex();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Creates a session and its task. `assertCurrent` throws once the application may no longer ask. */
  create(
    creator: AppScope,
    request: TaskSessionRequest,
    assertCurrent: () => void,
  ): Promise<TaskSession> {
    const { state, contributionId, viewId = null, title: name } = request;
    const requestDigest = canonicalJsonDigest({ state, contributionId, viewId });
    const session = { ...request, requestDigest };
    return this.#createOnce(creator, session, assertCurrent, (resourceIdentity, fields) =>
      this.#deps.creation.createChat(
        { name, fields },
        { resourceIdentity, checkBeforeCommit: assertCurrent },
      ),
    );
  }

  /** Creates a copy of a session, with its agent and its views. `copyTask` makes the copy of its task. */
  copy(
    creator: AppScope,
    {
      sessionId,
      ...request
    }: Pick<NewSession, 'clientRequestId' | 'requestDigest' | 'state'> & {
      readonly sessionId: string;
    },
    assertCurrent: () => void,
    copyTask: (ids: ExecutionIdentity, fields: ChatFields) => Promise<unknown>,
  ): Promise<TaskSession> {
    const source = this.#deps.sessions.retrieve(creator, sessionId)?.session;
    if (!source) throw notFound();
    const { contributionId, viewId } = source.extension;
    const session = { ...request, contributionId, viewId, copyOf: sessionId };
    return this.#createOnce(creator, session, assertCurrent, copyTask);
  }

  #createOnce(
    creator: AppScope,
    request: NewSession,
    assertCurrent: () => void,
    createTask: (ids: ExecutionIdentity, fields: ChatFields) => Promise<unknown>,
  ): Promise<TaskSession> {
    const key = canonicalJson([creator.appId, request.clientRequestId]);
    return this.#requests.run(key, async () => {
      assertCurrent();
      const replayed = this.#replay(creator, request);
      if (replayed) return replayed;
      const target = { chatId: randomUUID(), subChatId: randomUUID() };
      const sessionId = this.#prepare(creator, request, target);
      const { contributionId, viewId } = request;
      const { subChatId } = target;
      const { appId } = creator;
      const binding = { schemaVersion: 1, appId, viewId, contributionId };
      const management = { schemaVersion: 1, subChatId, metadataRevision: true } as const;
      // The application reads the answers, so they must not tell what the agent remembers of the user.
      const fields = new ChatFields()
        .set(awarenessDisabled, true)
        .set(nativeManagement, management)
        .set(deskComponentBinding, normalizeDeskComponentConversationBinding(binding) ?? undefined);
      try {
        await createTask(target, fields);
      } catch (error) {
        this.releaseUncommitted(creator, sessionId, target);
        throw error;
      }
      return this.#deps.sessions.accept(creator, sessionId).session;
    });
  }

  /** Tests whether a request with this id has created a session of this kind. */
  hasCreation(appId: string, clientRequestId: string): boolean {
    return findCreation(this.#deps.databases.forApp(appId), clientRequestId) !== undefined;
  }

  /** Forgets a session whose task was never created. Returns false, and changes nothing, for any other session. */
  releaseUncommitted(creator: AppScope, sessionId: string, target: ExecutionIdentity): boolean {
    const database = this.#deps.databases.forApp(creator.appId);
    const release = database.transaction((): boolean => {
      const row = readBinding(database, sessionId);
      const isReleasable =
        row !== undefined &&
        !isCommitted(row) &&
        row.chat_id === target.chatId &&
        row.sub_chat_id === target.subChatId &&
        // A copy that a crash has cut off is removed soon.
        (getSubChatById(target.subChatId) === null ||
          listIncompleteChats().includes(target.chatId));
      if (!isReleasable) return false;
      const { changes } = database
        .prepare(
          'DELETE FROM agent_session_creation_requests WHERE session_id = ? AND result_json = ?',
        )
        .run(sessionId, notAccepted);
      if (changes === 0) return false;
      database.prepare("DELETE FROM agent_sessions WHERE id = ? AND kind = 'desk'").run(sessionId);
      return true;
    });
    return release.immediate();
  }

  /** Returns what an earlier request with the same id has created, and completes it if a crash has cut it off. */
  #replay(creator: AppScope, request: NewSession): TaskSession | undefined {
    const database = this.#deps.databases.forApp(creator.appId);
    const creation = findCreation(database, request.clientRequestId);
    if (!creation) return undefined;
    const isFork = request.copyOf !== undefined;
    if (creation.request_digest !== request.requestDigest) {
      const message = `${isFork ? 'Fork request' : 'Session creation'} parameters changed`;
      throw new AgentCapabilityError('IDEMPOTENCY_CONFLICT', message);
    }
    if (isFork && creation.installation_id !== creator.installationId) {
      const message = 'Fork belongs to another installation';
      throw new AgentCapabilityError('CAPABILITY_REVOKED', message);
    }
    const { session_id: sessionId, result_json: result } = creation;
    if (result === notAccepted) {
      const binding = readBinding(database, sessionId);
      if (!binding) throw corrupted('Native creation target is missing');
      if (this.releaseUncommitted(creator, sessionId, toIdentity(binding))) return undefined;
      return this.#deps.sessions.accept(creator, sessionId).session;
    }
    if (!this.#deps.sessions.retrieve(creator, sessionId)) {
      const message = `${isFork ? 'Fork target' : 'Admitted'} Session was deleted`;
      throw new AgentCapabilityError('SESSION_NOT_FOUND', message);
    }
    const session = parseJson(result);
    if (isRecord(session)) return session as unknown as TaskSession;
    throw corrupted('Stored Session creation is invalid');
  }

  /** Stores the session before its task exists, so that a crash leaves no task that nobody knows. */
  #prepare(
    { appId, installationId }: AppScope,
    request: NewSession,
    { chatId, subChatId }: ExecutionIdentity,
  ): string {
    const sessionId = `desk_${randomUUID()}`;
    const { clientRequestId, requestDigest, contributionId, viewId, copyOf } = request;
    const stateJson = toStateJson(request.state);
    const now = new Date().toISOString();
    const database = this.#deps.databases.forApp(appId);
    const prepare = database.transaction(() => {
      assertFewTasks(database);
      if (findOtherCreation(database, clientRequestId)) {
        const message = 'This create key belongs to a agentDock Session';
        throw new AgentCapabilityError('IDEMPOTENCY_CONFLICT', message);
      }
      database
        .prepare(
          `INSERT INTO agent_sessions (id, kind, status, state_json, revision, created_at, updated_at)
           VALUES (?, 'desk', 'active', ?, 1, ?, ?)`,
        )
        .run(sessionId, stateJson, now, now);
      database
        .prepare("INSERT INTO agent_session_native_bindings VALUES (?, ?, ?, ?, ?, ?, 'prepared')")
        .run(sessionId, installationId, chatId, subChatId, contributionId, viewId ?? null);
      database
        .prepare('INSERT INTO agent_session_creation_requests VALUES (?, ?, ?, ?, ?)')
        .run(clientRequestId, requestDigest, installationId, sessionId, notAccepted);
      if (copyOf !== undefined) copyAgent(database, copyOf, sessionId);
    });
    prepare.immediate();
    return sessionId;
  }
}

/** The tasks stand among the user's own, which would be lost among thousands. */
function assertFewTasks(database: Database.Database): void {
  const since = new Date(Date.now() - 60 * 60_000).toISOString();
  const count = database
    .prepare("SELECT count(*) FROM agent_sessions WHERE kind = 'desk' AND created_at > ?")
    .pluck()
    .get(since) as number;
  if (count < maxTasksPerHour) return;
  const message = `An application can open at most ${maxTasksPerHour} tasks in an hour`;
  throw new AgentCapabilityError('INVALID_REQUEST', message);
}

interface CreationRow {
  readonly request_digest: string;
  readonly installation_id: string;
  readonly session_id: string;
  readonly result_json: string;
}

function findCreation(
  database: Database.Database,
  clientRequestId: string,
): CreationRow | undefined {
  return database
    .prepare<[string], CreationRow>(
      `SELECT request_digest, installation_id, session_id, result_json
       FROM agent_session_creation_requests WHERE client_request_id = ? AND session_id IN (
         SELECT session_id FROM agent_session_native_bindings
       )`,
    )
    .get(clientRequestId);
}

/** Finds a session of the application's own agent. An application uses each request id for one session only. */
function findOtherCreation(database: Database.Database, clientRequestId: string): boolean {
  const row = database
    .prepare('SELECT 1 FROM agent_session_creation_requests WHERE client_request_id = ?')
    .get(clientRequestId);
  return row !== undefined;
}

/** Lets the agent that a session has accepted answer in another one too. */
function copyAgent(database: Database.Database, from: string, to: string): void {
  database
    .prepare(
      `UPDATE agent_sessions SET (agent_id, agent_version, agent_spec_digest) = (
         SELECT agent_id, agent_version, agent_spec_digest FROM agent_sessions WHERE id = ?
       ) WHERE id = ?`,
    )
    .run(from, to);
  database
    .prepare(
      `INSERT INTO agent_session_definitions (session_id, snapshot_json)
       SELECT ?, snapshot_json FROM agent_session_definitions WHERE session_id = ?`,
    )
    .run(to, from);
}
