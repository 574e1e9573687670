import {
  type CreateSession,
  type PromptBlock,
  type PromptReceipt,
  SESSION_METHOD,
  SESSION_NOTIFICATION,
  type SessionErrorCode,
} from '#shared/cloud-sessions/protocol.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { cutText } from '#shared/cut-text.ts';
import { errorMessage, isDiskFull } from '#shared/errors.ts';
import { HttpError, json } from '../core/call.ts';
import type { TaskRunner } from './runner.ts';
import type { SessionRecord } from './session-record.ts';
import { type Session, type SessionFiles, SessionStore } from './session-store.ts';

const maxNameLength = 60;

const statusOfError: Record<SessionErrorCode, number> = {
  INVALID_REQUEST: 400,
  SESSION_NOT_FOUND: 404,
  SESSION_BUSY: 409,
  QUESTION_CLOSED: 409,
  TASKS_UNAVAILABLE: 503,
  STORAGE_FULL: 507,
  DEVICE_OFFLINE: 503,
  REMOTE_ACCESS_OFF: 409,
};

/** Refuses a request. Sockets send the same code. */
export class SessionError extends HttpError {
  readonly code: SessionErrorCode;

  constructor(code: SessionErrorCode) {
    super(code, json({ code }, statusOfError[code]));
    this.code = code;
  }
}

/** Returns any other error unchanged. */
export function toSessionError(error: unknown): unknown {
  return isDiskFull(error) ? new SessionError('STORAGE_FULL') : error;
}

export interface SessionNotification {
  identityId: string;
  method: string;
  params: Record<string, unknown>;
}

interface Options {
  folder: string;
  /** Without one, sessions can be read but no task starts. */
  taskRunner?: TaskRunner;
  sessionFiles?: SessionFiles;
}

/** What only services of the back end say about a prompt. */
export type PromptOrigin = Pick<SessionRecord, 'actorId' | 'isFromAssistant'>;

/** Holds the sessions in which tasks run in the background, and leads messages to their runner. */
export class SessionService {
  readonly notified = new Emitter<SessionNotification>();
  readonly #runner: TaskRunner | undefined;
  readonly #store: SessionStore;
  /** The turns that this process has started. Others that have no end were interrupted. */
  readonly #started = new Set<string>();
  /** Rises with every change of an unread count, also across restarts. */
  #unreadVersion = Date.now();

  constructor({ folder, taskRunner, sessionFiles }: Options) {
    this.#runner = taskRunner;
    this.#store = new SessionStore({
      folder,
      files: sessionFiles,
      onChange: (before, session) => this.#announce(before, session),
    });
    for (const record of this.#store.deleted) void this.#finishDeletion(record);
    for (const session of this.#store.list()) {
      if (!['running', 'action_required'].includes(session.record.status)) continue;
      try {
        this.#recover(session);
      } catch (error) {
        // The disk may be full. The next prompt tries again.
        console.error('Local services: Failed to end an interrupted turn.', error);
      }
    }
  }

  /** Starts a task. A repeat with the same key returns the first answer. */
  create(
    identityId: string,
    key: string,
    request: CreateSession,
    origin: PromptOrigin = {},
  ): PromptReceipt {
    const known = this.findCreated(identityId, key);
    // The process may have ended between the creation and the prompt.
    if (known) return this.prompt(identityId, known.record.id, key, request.prompt);
    if (!this.#runner) throw new SessionError('TASKS_UNAVAILABLE');
    const session = this.#store.create({
      identityId,
      creationKey: key,
      name: request.name ?? nameOf(request.prompt),
      modeId: request.mode_id,
      thinkingLevel: request.thinking_level,
      schedulerTaskId: request.scheduler_task_id,
      projectId: request.project_id,
      ...origin,
    });
    this.#announceFeed(session, 'created');
    try {
      return this.prompt(identityId, session.record.id, key, request.prompt);
    } catch (error) {
      // Nobody would know what an empty task is for.
      if (isDiskFull(error)) {
        this.#store.delete(session);
        this.#store.removeDeleted(session.record);
        this.#announceFeed(session, 'deleted');
      }
      throw error;
    }
  }

  /** Returns the session that was created with the key. */
  findCreated(identityId: string, key: string): Session | undefined {
    return this.#store.list(identityId).find(({ record }) => record.creationKey === key);
  }

  /** Returns the ids of the sessions, of one identity or all, in which a turn is running or waits for its user. */
  listRunning(identityId?: string): string[] {
    return this.#store
      .list(identityId)
      .filter(({ status }) => status === 'running' || status === 'action_required')
      .map(({ record }) => record.id);
  }

  /** Continues a task. Throws `SESSION_BUSY` while a turn is running, unless the prompt is a repeat. */
  prompt(
    identityId: string,
    sessionId: string,
    promptId: string,
    prompt: readonly PromptBlock[],
    { actorId, isNewConversation }: PromptOrigin & { isNewConversation?: boolean } = {},
  ): PromptReceipt {
    const session = this.require(identityId, sessionId);
    const receipt = { session_id: sessionId, turn_id: promptId };
    if (session.turn.prompts.has(promptId)) return receipt;
    if (!this.#runner) throw new SessionError('TASKS_UNAVAILABLE');
    this.#recover(session);
    if (session.turn.turnId !== undefined) throw new SessionError('SESSION_BUSY');
    if (actorId !== undefined) session.update({ actorId });
    session.append({ id: promptId, method: SESSION_METHOD.prompt, params: { prompt } });
    this.#started.add(promptId);
    const text = prompt.flatMap((block) => (block.type === 'text' ? block.text : [])).join('\n');
    const files = prompt.flatMap((block) => (block.type === 'resource_link' ? block.uri : []));
    this.#runner
      .prompt(session.record, session, { promptId, text, files, isNewConversation })
      .catch((error: unknown) => endTurn(session, promptId, errorMessage(error)))
      .catch((error: unknown) => {
        // The next prompt ends the turn.
        this.#started.delete(promptId);
        console.error('Local services: Failed to end a turn.', error);
      });
    return receipt;
  }

  answer(identityId: string, sessionId: string, questionId: string, answer: unknown): void {
    const session = this.require(identityId, sessionId);
    const isOpen = session.turn.questions.has(questionId);
    if (!isOpen || !this.#runner?.answer(sessionId, { questionId, answer }))
      throw new SessionError('QUESTION_CLOSED');
  }

  /** Asks the user whether a connector may do what the session's running turn wants of it. Throws if not. */
  async confirm(
    identityId: string,
    sessionId: string | undefined,
    action: Parameters<TaskRunner['confirm']>[1],
  ): Promise<void> {
    const { record } = this.require(identityId, sessionId);
    if (!this.#runner) throw new SessionError('TASKS_UNAVAILABLE');
    await this.#runner.confirm(record.id, action);
  }

  /** Stops the running turn, if there is one. */
  async cancel(identityId: string, sessionId: string): Promise<void> {
    const session = this.require(identityId, sessionId);
    if (session.turn.turnId !== undefined) await this.#runner?.cancel(sessionId);
  }

  /** Rises with every change of an unread count. */
  get unreadVersion(): number {
    return this.#unreadVersion;
  }

  /** Returns the identities and spaces that have sessions. */
  listOwners(): Set<string> {
    return new Set(this.#store.list().map(({ record }) => record.identityId));
  }

  /** Returns the sessions of an identity, newest first. */
  list(identityId: string): Session[] {
    return this.#store
      .list(identityId)
      .sort((a, b) => b.record.updatedAt.localeCompare(a.record.updatedAt));
  }

  find(identityId: string, sessionId: string | undefined): Session | undefined {
    return this.#store.find(identityId, sessionId);
  }

  require(identityId: string, sessionId: string | undefined): Session {
    const session = this.find(identityId, sessionId);
    if (!session) throw new SessionError('SESSION_NOT_FOUND');
    return session;
  }

  async dispose(): Promise<void> {
    await this.#runner?.dispose();
  }

  /** Ends a turn that an earlier process has left open. */
  #recover(session: Session): void {
    const { turnId } = session.turn;
    if (turnId !== undefined && !this.#started.has(turnId)) {
      this.#runner?.recover(session.record, session);
      endTurn(session, turnId, 'interrupted');
    }
    session.followLog();
  }

  /** Ends the session's work and deletes it with its files. */
  async delete(session: Session): Promise<void> {
    const { record } = session;
    if (session.turn.turnId !== undefined) await this.#runner?.cancel(record.id);
    this.#store.delete(session);
    this.#announceFeed(session, 'deleted');
    await this.#finishDeletion(record);
  }

  /** Deletes the files of a deleted session. The next start goes on with what fails. */
  async #finishDeletion(record: SessionRecord): Promise<void> {
    try {
      await this.#runner?.remove?.(record);
      this.#store.removeDeleted(record);
    } catch (error) {
      console.error('Local services: Failed to delete the files of a task.', error);
    }
  }

  #announce(before: SessionRecord, session: Session): void {
    const { record } = session;
    const { identityId, id: sessionId } = record;
    const notify = (method: string, params: object): void =>
      this.notified.emit({ identityId, method, params: { sessionId, ...params } });
    if (record.unreadCount !== before.unreadCount) this.#unreadVersion += 1;
    if (record.unreadCount > before.unreadCount)
      notify(SESSION_NOTIFICATION.message, { unreadCount: record.unreadCount });
    if (record.unreadCount < before.unreadCount)
      notify(SESSION_NOTIFICATION.feedChanged, { reason: 'read' });
    if (record.status !== before.status)
      notify(SESSION_NOTIFICATION.status, {
        sessionStatus: record.status,
        // Nobody needs to be told what they have done themselves.
        ...(record.status === 'idle' && session.turn.isCancelled && { statusInfo: 'cancelled' }),
      });
    if (record.name !== before.name) notify(SESSION_NOTIFICATION.name, { name: record.name });
    if (record.isPinned !== before.isPinned)
      notify(SESSION_NOTIFICATION.feedChanged, { reason: 'pinned' });
    if (record.modeId !== before.modeId)
      notify(SESSION_NOTIFICATION.feedChanged, { reason: 'model' });
    if (record.projectId !== before.projectId)
      notify(SESSION_NOTIFICATION.feedChanged, { reason: 'moved' });
  }

  #announceFeed({ record }: Session, reason: string): void {
    const { identityId, id: sessionId, schedulerTaskId } = record;
    const params = { reason, sessionId, schedulerTaskId };
    this.notified.emit({ identityId, method: SESSION_NOTIFICATION.feedChanged, params });
  }
}

/** Ends a turn for which the runner has logged no end, and closes its questions. */
function endTurn(session: Session, turnId: string, message: string): void {
  if (session.deleted.aborted || session.turn.turnId !== turnId) return;
  for (const confirmationId of session.turn.questions) {
    const dovri = { confirmationId, confirmationStatus: 'cancelled' };
    const update = { sessionUpdate: 'session_info_update', _meta: { dovri } };
    session.append({ method: SESSION_METHOD.update, params: { update } });
  }
  session.append({ id: turnId, error: { code: -32603, message } });
}

/** Returns the first line of a prompt, or the name of its first file. */
function nameOf(prompt: readonly PromptBlock[]): string {
  const lines = prompt.map((block) =>
    block.type === 'text' ? block.text.trim().split('\n', 1)[0]! : block.name,
  );
  const line = lines.find(Boolean) ?? '…';
  return line.length > maxNameLength ? `${cutText(line, maxNameLength - 1).trimEnd()}…` : line;
}
