import type { ChatDeletion } from '#main/lib/chat-sessions/lifecycle/chat-deletion.ts';
import type { ChatSessionService } from '#main/lib/chat-sessions/turns/chat-session-service.ts';
import type {
  ExecutionIdentity,
  ExecutionTarget,
} from '#main/lib/data/chats/agent-conversations/execution-conversations.ts';
import { getSubChatById } from '#main/lib/data/chats/read-chats.ts';
import { listVisibleInputs } from '#main/lib/data/turn-inputs/queue-record.ts';
import { getWorkspaceCwdByChatId } from '#main/lib/data/workspaces/chat-directories.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { AppScope } from '#shared/apps/installed-apps.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { canonicalJson } from '#shared/json.ts';
import { invalidRequest } from '../../capability-requests.ts';
import type { AppAgentDatabaseManager } from '../../database/database-manager.ts';
import type { AssembledAgentDefinition } from '../../definitions/assemble-spec.ts';
import type { AgentAcceptanceSnapshot } from '../../response-model.ts';
import { parseSessionRow, sessionColumnList, type StoredAgentSession } from '../../stored-rows.ts';
import { toStateJson } from '../own-agent/agent-sessions.ts';
import { storeSnapshot } from '../own-agent/session-store.ts';
import { readChatDeskComponentBindingForSubChat } from './component-binding.ts';
import {
  type BindingRow,
  corrupted,
  findBindings,
  isCommitted,
  notFound,
  readBinding,
  toIdentity,
} from './binding-rows.ts';

const defaultPageSize = 20;
const maxPageSize = 100;

/** A session as its application sees it. Its conversation is an ordinary task of the user. */
export interface TaskSession extends Omit<StoredAgentSession, 'agent'> {
  readonly kind: 'desk';
  readonly owner: { readonly type: 'host' };
  readonly createdBy: { readonly appId: string };
  readonly agent: { readonly source: 'host' };
  readonly extension: {
    readonly providerAppId: string;
    readonly contributionId: string;
    readonly revision: 1;
    readonly viewId?: string;
  };
}

export interface TaskSessionRecord {
  readonly target: ExecutionTarget;
  readonly session: TaskSession;
}

interface TaskSessionChange {
  readonly appId: string;
  readonly sessionId: string;
  readonly type: 'created' | 'updated' | 'deleted';
}

interface Deps {
  readonly databases: Pick<AppAgentDatabaseManager, 'forApp' | 'find' | 'all'>;
  readonly chats: Pick<ChatSessionService, 'runIfIdle'>;
  readonly deletion: Pick<ChatDeletion, 'moveToTrash'>;
}

interface SessionRevision {
  readonly sessionId: string;
  readonly expectedRevision: number;
}

/**
 * The conversations that applications have opened for the user. Each is a task with one conversation; what the application
 * keeps with it lies in the application's database. Call all operations as the identity that owns the tasks.
 */
export class NativeDeskSessionRepository {
  readonly #deps: Deps;
  readonly #changes = new Emitter<TaskSessionChange>();

  /** Called after each change of a session. */
  readonly onChanged = this.#changes.on;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the application that has opened a session, or null for any other session. */
  creatorFor(sessionId: string): AppScope | null {
    const [found, ...others] = findBindings(this.#deps.databases, 'session_id = ?', sessionId);
    if (others.length > 0) {
      throw corrupted('Desk Session identity has multiple resource owners');
    }
    return found ? { appId: found.appId, installationId: found.row.installation_id } : null;
  }

  /** Returns the conversation of a session, even if that was deleted. */
  persistentIdentity(sessionId: string): ExecutionIdentity | null {
    const { appId } = this.creatorFor(sessionId) ?? {};
    const row = appId && readBinding(this.#deps.databases.forApp(appId), sessionId);
    return row && isCommitted(row) ? toIdentity(row) : null;
  }

  /** Returns the session whose task this is, even if the session was deleted. */
  persistentSessionForParent(chatId: string): { kind: 'desk'; sessionId: string } | null {
    const found = findBindings(this.#deps.databases, 'chat_id = ?', chatId).filter(({ row }) =>
      isCommitted(row),
    );
    if (found.length > 1) throw corrupted('Parent conversation has multiple Desk Session owners');
    const [binding] = found;
    if (!binding) return null;
    const { session_id: sessionId } = binding.row;
    if (this.persistentIdentity(sessionId)?.chatId !== chatId) {
      throw corrupted('Parent Desk Session binding is inconsistent');
    }
    return { kind: 'desk', sessionId };
  }

  /** Returns the session that runs in a conversation, or null for any other conversation. */
  findBySubChat(subChatId: string): (TaskSessionRecord & { readonly creator: AppScope }) | null {
    const { chatId, binding, deletedAt } = readChatDeskComponentBindingForSubChat(subChatId) ?? {};
    if (!binding || deletedAt) return null;
    const { appId } = binding;
    // The application may have been removed with its data.
    const row = this.#deps.databases
      .find(appId)
      ?.prepare<[string, string], BindingRow>(
        `SELECT * FROM agent_session_native_bindings
         WHERE chat_id = ? AND sub_chat_id = ?`,
      )
      .get(chatId!, subChatId);
    if (!row) return null;
    const creator = { appId, installationId: row.installation_id };
    // The user has the task, even if a crash has cut its creation off, or if it was deleted and taken out of the trash.
    const record =
      row.creation_status === 'accepted'
        ? this.retrieve(creator, row.session_id)
        : this.accept(creator, row.session_id);
    return record && { ...record, creator };
  }

  /** Lets the application use a session whose task exists. */
  accept(creator: AppScope, sessionId: string): TaskSessionRecord {
    const { appId } = creator;
    const database = this.#deps.databases.forApp(appId);
    let isNew = false;
    const accept = database.transaction((): TaskSessionRecord => {
      const { changes } = database
        .prepare(
          `UPDATE agent_session_native_bindings SET creation_status = 'accepted'
           WHERE session_id = ? AND creation_status <> 'accepted'`,
        )
        .run(sessionId);
      isNew = changes > 0;
      const record = this.retrieve(creator, sessionId);
      if (!record) throw corrupted('Native creation target is missing');
      database
        .prepare('UPDATE agent_session_creation_requests SET result_json = ? WHERE session_id = ?')
        .run(canonicalJson(record.session), sessionId);
      return record;
    });
    const record = accept.immediate();
    if (isNew) this.#changes.emit({ appId, sessionId, type: 'created' });
    return record;
  }

  /** Returns null if the application has no such session, or if the user has deleted its task. */
  retrieve({ appId }: Pick<AppScope, 'appId'>, sessionId: string): TaskSessionRecord | null {
    const database = this.#deps.databases.forApp(appId);
    const binding = readBinding(database, sessionId);
    const row = database
      .prepare(`SELECT ${sessionColumnList} FROM agent_sessions WHERE id = ? AND kind = 'desk'`)
      .get(sessionId);
    if (binding?.creation_status !== 'accepted' || row === undefined) return null;
    const chat = getSubChatById(binding.sub_chat_id)?.chat;
    const cwd = chat?.id === binding.chat_id ? getWorkspaceCwdByChatId(chat.id) : null;
    if (!chat || chat.deletedAt || !cwd) return null;
    const { contribution_id: contributionId, view_id: viewId } = binding;
    const session: TaskSession = {
      ...parseSessionRow(row, 'Desk Session'),
      kind: 'desk',
      owner: { type: 'host' },
      createdBy: { appId },
      agent: { source: 'host' },
      projectId: null,
      status: chat.archivedAt ? 'archived' : 'active',
      extension: {
        providerAppId: appId,
        contributionId,
        revision: 1,
        ...(viewId !== null && { viewId }),
      },
    };
    return { target: { ...toIdentity(binding), cwd }, session };
  }

  /** Lists the application's sessions after the given one, the newest first. */
  list(
    creator: AppScope,
    { limit = defaultPageSize, startingAfter }: { limit?: number; startingAfter?: string } = {},
  ): { readonly data: readonly TaskSession[]; readonly hasMore: boolean } {
    if (!Number.isSafeInteger(limit) || limit < 1 || limit > maxPageSize) {
      throw invalidRequest(`limit must be between 1 and ${maxPageSize}`, 'limit');
    }
    const ids = this.listIds(creator);
    const start = startingAfter === undefined ? 0 : ids.indexOf(startingAfter) + 1;
    if (startingAfter !== undefined && start === 0) {
      const message = 'Session cursor does not belong to this Desk list';
      throw invalidRequest(message, 'startingAfter');
    }
    const found: TaskSession[] = [];
    for (const id of ids.slice(start)) {
      // The user may have deleted the task.
      const { session } = this.retrieve(creator, id) ?? {};
      if (session) found.push(session);
      if (found.length > limit) break;
    }
    return { data: found.slice(0, limit), hasMore: found.length > limit };
  }

  /** Returns the ids of the application's sessions, the newest first. The tasks of some may be in the trash. */
  listIds({ appId }: Pick<AppScope, 'appId'>): readonly string[] {
    return this.#deps.databases
      .forApp(appId)
      .prepare<[], string>(
        `SELECT id FROM agent_sessions JOIN agent_session_native_bindings ON session_id = id
         WHERE creation_status = 'accepted' ORDER BY created_at DESC, id DESC`,
      )
      .pluck()
      .all();
  }

  /** Moves the task to the trash, unless its agent is working or has a message to answer. */
  async delete(
    creator: AppScope,
    { sessionId, expectedRevision }: SessionRevision,
    assertCurrent: () => void = () => {},
  ): Promise<void> {
    const { target } = this.requireRevision(creator, { sessionId, expectedRevision });
    const deletion = await this.#deps.chats.runIfIdle(target.subChatId, async () => {
      assertCurrent();
      this.requireRevision(creator, { sessionId, expectedRevision });
      // The trash does not keep messages that could not be sent, and the user may want to send them again.
      const unsent = listVisibleInputs(target.subChatId).filter(({ source }) => source !== 'nkapp');
      if (unsent.length > 0) throw sessionBusy();
      // Another change with the same revision fails, although stopping the agent takes a while.
      this.advance(creator, { sessionId, expectedRevision });
      await this.#deps.deletion.moveToTrash([target.chatId]);
      this.#deps.databases
        .forApp(creator.appId)
        .prepare(
          "UPDATE agent_session_native_bindings SET creation_status = 'deleted' WHERE session_id = ?",
        )
        .run(sessionId);
    });
    if (!deletion.ran) throw sessionBusy();
    this.#changes.emit({ appId: creator.appId, sessionId, type: 'deleted' });
  }

  /** Forgets what was said in a task that was deleted for good. Its session cannot be used any more. */
  forgetTask(appId: string, chatId: string): void {
    const database = this.#deps.databases.find(appId);
    const binding = database
      ?.prepare<[string], BindingRow>(
        'SELECT * FROM agent_session_native_bindings WHERE chat_id = ?',
      )
      .get(chatId);
    if (!database || !binding) return;
    const { session_id: sessionId, creation_status: status } = binding;
    const forget = database.transaction(() => {
      for (const query of [
        'DELETE FROM desk_turns WHERE session_id = ?',
        'DELETE FROM desk_input_admissions WHERE session_id = ?',
        'DELETE FROM session_reminder_slots WHERE session_id = ?',
        "UPDATE agent_session_native_bindings SET creation_status = 'deleted' WHERE session_id = ?",
      ]) {
        database.prepare(query).run(sessionId);
      }
    });
    forget.immediate();
    if (status === 'accepted') this.#changes.emit({ appId, sessionId, type: 'deleted' });
  }

  /** Replaces what the application keeps with the session. */
  updateState(
    creator: AppScope,
    { state, ...revision }: SessionRevision & { readonly state: unknown },
  ): TaskSession {
    const stateJson = toStateJson(state);
    this.requireRevision(creator, revision);
    this.advance(creator, revision, stateJson);
    return this.#finishUpdate(creator, revision.sessionId);
  }

  /** Tells the application that its session has got another name or place in the lists, or another answer. */
  announceUpdate(sessionId: string): void {
    const creator = this.creatorFor(sessionId);
    if (creator) this.#changes.emit({ appId: creator.appId, sessionId, type: 'updated' });
  }

  /** Returns who answers in the session: the host's agent, or the one that the application has chosen. */
  acceptedAgentSnapshot(creator: AppScope, sessionId: string): AgentAcceptanceSnapshot {
    const row = this.#deps.databases
      .forApp(creator.appId)
      .prepare(
        `SELECT ${sessionColumnList} FROM agent_sessions WHERE id = ? AND EXISTS (
           SELECT 1 FROM agent_session_definitions WHERE session_id = agent_sessions.id
         )`,
      )
      .get(sessionId);
    if (row === undefined) return { source: 'host' };
    const { agent } = parseSessionRow(row, 'Desk Session');
    if (agent.source === 'app') return agent;
    throw corrupted('Accepted Desk Agent metadata is missing');
  }

  /** Lets an agent of the application answer from now on. `check` runs in the same transaction. */
  acceptAgent(
    creator: AppScope,
    revision: SessionRevision,
    definition: AssembledAgentDefinition,
    check: () => void,
  ): TaskSession {
    const { sessionId } = revision;
    const database = this.#deps.databases.forApp(creator.appId);
    const accept = database.transaction(() => {
      this.requireRevision(creator, revision);
      check();
      this.advance(creator, revision);
      const { spec, digest } = definition;
      database
        .prepare(
          `UPDATE agent_sessions SET agent_id = ?, agent_version = ?, agent_spec_digest = ?
           WHERE id = ?`,
        )
        .run(spec.id, spec.version, digest, sessionId);
      storeSnapshot(database, sessionId, definition);
    });
    accept.immediate();
    return this.#finishUpdate(creator, sessionId);
  }

  /** Throws if the session has changed since the revision. */
  requireRevision(
    creator: AppScope,
    { sessionId, expectedRevision }: SessionRevision,
  ): TaskSessionRecord {
    const record = this.retrieve(creator, sessionId);
    if (!record) throw notFound();
    if (!Number.isSafeInteger(expectedRevision) || expectedRevision < 1) {
      throw invalidRequest('expectedRevision must be positive', 'expectedRevision');
    }
    if (record.session.revision !== expectedRevision) throw revisionChanged();
    return record;
  }

  advance(
    { appId }: AppScope,
    { sessionId, expectedRevision }: SessionRevision,
    stateJson?: string,
  ): void {
    const { changes } = this.#deps.databases
      .forApp(appId)
      .prepare(
        `UPDATE agent_sessions SET revision = revision + 1, updated_at = ?,
           state_json = coalesce(?, state_json) WHERE id = ? AND kind = 'desk' AND revision = ?`,
      )
      .run(new Date().toISOString(), stateJson ?? null, sessionId, expectedRevision);
    if (changes === 0) throw revisionChanged();
  }

  #finishUpdate(creator: AppScope, sessionId: string): TaskSession {
    this.#changes.emit({ appId: creator.appId, sessionId, type: 'updated' });
    const record = this.retrieve(creator, sessionId);
    if (record) return record.session;
    throw notFound();
  }
}

function sessionBusy(): AgentCapabilityError {
  const message = 'Desk Session has an active turn or pending input';
  return new AgentCapabilityError('SESSION_BUSY', message, { param: 'sessionId' });
}

function revisionChanged(): AgentCapabilityError {
  return new AgentCapabilityError('REVISION_CONFLICT', 'Desk Session revision changed');
}
