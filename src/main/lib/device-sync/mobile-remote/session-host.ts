import type { ChatSessions } from '#main/lib/chat-sessions/create-chat-sessions.ts';
import type {
  ChatCreation,
  ChatCreationInput,
} from '#main/lib/chat-sessions/lifecycle/chat-creation.ts';
import { ModelCatalogError } from '#main/lib/agent-engines/models/model-catalog-error.ts';
import { getChatRow } from '#main/lib/data/chats/read-chats.ts';
import type { SessionDraftTarget } from '#main/lib/data/drafts/created-chat.ts';
import { createRecordId } from '#main/lib/data/db/columns.ts';
import { LocalProjectError } from '#main/lib/data/projects/local-project-error.ts';
import { readRecentMessages } from '#main/lib/data/messages/recent-messages.ts';
import { updateNativeChatManagement } from '#main/lib/data/sidebar/operations/chat-management.ts';
import { readLayout } from '#main/lib/data/sidebar/sidebar-layout.ts';
import type { TaskStateSources } from '#main/lib/data/sidebar/task-states.ts';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorMessage, errorName, hasErrorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type {
  ActivateSessionRequest,
  ArchiveSessionRequest,
  CreateSessionRequest,
  ListSessionsRequest,
  SdkSession,
  SessionActivation,
  SessionHost,
  SessionPage,
  SessionResult,
  UpdateSessionRequest,
} from '../session-sdk/api.ts';
import { DesktopSessionSdkError } from '../session-sdk/errors.ts';
import type { IdempotencyManager } from '../session-sdk/idempotency.ts';
import {
  activateSession,
  archiveSession,
  type BackendPresence,
  createReclaimBackendClose,
  sessionNotFound,
} from './activate-session.ts';
import { splitRemotePrompt } from './prompt-blocks.ts';
import { toProjectSdkError, updateSessionProjectMembership } from './project-host.ts';
import type { SessionCapacity } from './session-capacity.ts';
import { findLatestSubChatId, type SessionLogs } from './session-logs.ts';
import { evaAudioStream, toHostCreateSessionInput } from './session-projection.ts';
import { findSessionChat, listSessionChats, toSdkSessions } from './session-rows.ts';
import { findWorkspace } from './workspace-ids.ts';

/** The agent that works on this computer's tasks, as other devices know it. */
const agentId = 'nuvikwork';

interface Deps {
  runtimeId: string;
  states: TaskStateSources;
  sessions: Pick<ChatSessions['sessions'], 'hasPendingExecution'>;
  closeIdleAgent: Parameters<typeof createReclaimBackendClose>[0]['closeIdleAgent'];
  /** Returns whether the conversation's agent has a running process. */
  hasAgent: (subChatId: string) => boolean;
  ensureBackendHandle: (sessionId: string) => string;
  creation: Pick<ChatCreation, 'createChat'>;
  startFirstTurn: (
    sessionId: string,
    turn: NonNullable<CreateSessionRequest['initialTurn']>,
  ) => Promise<unknown>;
  logs: Pick<SessionLogs, 'prepare'>;
  markRead: (answers: { chatId: string; subChatId: string; messageIds: string[] }) => unknown;
  publishSignal: (sessionId: string, kind: string) => void;
  capacity: SessionCapacity;
  idempotency: Pick<IdempotencyManager, 'run'>;
  log: CategoryLogger;
}

/** Reads and changes the user's tasks for phones. */
export class LocalSessionHost implements SessionHost {
  readonly #deps: Deps;
  /** Sessions become active and idle one at a time, so that the capacity is counted right. */
  readonly #serial = new KeyedMutex<'capacity'>();
  readonly #closeIdle: ReturnType<typeof createReclaimBackendClose>;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#closeIdle = createReclaimBackendClose({
      resolveSubChatId: findLatestSubChatId,
      closeIdleAgent: deps.closeIdleAgent,
    });
  }

  async listSessions(request: ListSessionsRequest): Promise<SessionPage> {
    const { rows, ...page } = listSessionChats({ ...request, pageSize: request.pageSize ?? 50 });
    return { sessions: toSdkSessions(rows, this.#context), ...page };
  }

  async getSession({ sessionId }: { sessionId: string }): Promise<SessionResult> {
    return { session: this.#requireSession(sessionId) };
  }

  async prepareEvents({ sessionId }: { sessionId: string }): Promise<void> {
    const { logs, markRead, log } = this.#deps;
    await logs.prepare(sessionId);
    const subChatId = findLatestSubChatId(sessionId);
    if (subChatId === undefined) return;
    try {
      const [answer] = readRecentMessages({ subChatId, limit: 1, contentOf: [] }).messages;
      if (answer) markRead({ chatId: sessionId, subChatId, messageIds: [answer.id] });
    } catch (error) {
      log.warn('Failed to mark a task as read', { sessionId, error: errorMessage(error) });
    }
  }

  async createSession(request: CreateSessionRequest): Promise<SessionResult> {
    const input = toHostCreateSessionInput(request);
    const { workspace, projectId, title, modelId, modeId, initialTurn } = input;
    const folder = workspace && findWorkspace(workspace.workspaceId);
    if (workspace && !folder) {
      const { workspaceId } = workspace;
      const message = 'unknown workspaceId';
      throw new DesktopSessionSdkError('INVALID_ARGUMENT', 'INVALID_REQUEST', message, {
        workspaceId,
      });
    }
    const modelLevel = modelId ?? modeId;
    // Checked before the task exists. The task's folder is named after it.
    const prompt = initialTurn && splitRemotePrompt(initialTurn).prompt;
    const creation = {
      ...(title !== undefined && { name: title }),
      ...(modelLevel !== undefined && { modelLevel }),
      ...(input.thinkingLevel !== undefined && { thinkingLevel: input.thinkingLevel }),
      ...(projectId !== undefined && { localProjectId: projectId }),
      ...(folder && { cwd: folder.root }),
      ...(prompt && { prompt }),
    };
    const target = await this.#reserveIds(request);
    const { chatId: sessionId } = target;
    // The application may have ended before the first turn had started, or before the answer was stored.
    if (!getChatRow(sessionId)) await this.#createChat(creation, target, request);
    this.#requireSession(sessionId);
    if (input.evaAudioStream) evaAudioStream.write(target.subChatId, true);
    if (initialTurn) await this.#deps.startFirstTurn(sessionId, initialTurn);
    return this.getSession({ sessionId });
  }

  async updateSession({
    sessionId,
    patch,
    updateMask,
    expectedProjectId,
  }: UpdateSessionRequest): Promise<SessionResult> {
    const chat = findSessionChat(sessionId);
    const subChatId = findLatestSubChatId(sessionId);
    if (!chat || subChatId === undefined) throw sessionNotFound(sessionId);
    // It is never changed together with other fields.
    if (updateMask.includes('projectId')) {
      updateSessionProjectMembership({ sessionId, patch, expectedProjectId });
      return this.getSession({ sessionId });
    }
    const change = {
      ...(updateMask.includes('title') && { title: patch.title ?? null }),
      ...(updateMask.includes('pinned') && { pinned: patch.pinned === true }),
    };
    const layoutRevision = readLayout().revision;
    const expected = { version: chat.version, layoutRevision, beforeCommit: () => {} };
    updateNativeChatManagement({ chatId: sessionId, subChatId }, change, expected);
    return this.getSession({ sessionId });
  }

  async archiveSession({
    sessionId,
    expectedVersion,
  }: ArchiveSessionRequest): Promise<SessionResult> {
    const { publishSignal, log } = this.#deps;
    this.#requireSession(sessionId);
    try {
      const session = archiveSession(
        { sessionId, expectedVersion },
        {
          readSession: (id) => this.#readSession(id),
          publishEvent: (event) => publishSignal(event.sessionId, event.kind),
          onArchived: ({ chatId }) => void this.reclaimIdle(chatId),
          log,
        },
      );
      return { session };
    } catch (error) {
      if (!hasErrorCode(error, 'SESSION_VERSION_CONFLICT')) throw error;
      throw new DesktopSessionSdkError('ABORTED', 'SESSION_BUSY', 'the session has changed');
    }
  }

  activateSession({
    sessionId,
  }: Pick<ActivateSessionRequest, 'sessionId'>): Promise<SessionActivation> {
    const { capacity, ensureBackendHandle, publishSignal, log } = this.#deps;
    return this.#serial.run('capacity', async () => {
      if (!capacity.isActive(sessionId) && capacity.activeCount() >= capacity.limit()) {
        await this.#makeRoom();
      }
      return activateSession(sessionId, {
        readSession: (id) => this.#readSession(id),
        probeBackend: (session) => this.#probe(session.sessionId),
        // The agent itself starts with the next turn, and continues from its transcript.
        startBackend: (session) => void ensureBackendHandle(session.sessionId),
        readCapabilities: () => ({ prompt: { image: false, embeddedContext: false }, queue: true }),
        capacity,
        publishEvent: (event) => publishSignal(event.sessionId, event.kind),
        log,
      });
    });
  }

  /** Gives back the capacity of a session that no longer works. */
  reclaimIdle(sessionId: string): Promise<void> {
    const { capacity, log } = this.#deps;
    return this.#serial.run('capacity', () => {
      try {
        if (!capacity.isActive(sessionId) || this.#isBusy(sessionId)) return;
        const presence = this.#probe(sessionId);
        if (presence === 'alive') return;
        capacity.release(sessionId);
        log.info('Released unused mobile remote session capacity', { sessionId, presence });
      } catch (error) {
        const message = 'Failed to probe an active mobile remote backend for reclamation';
        log.warn(message, { sessionId, errorName: errorName(error) });
      }
    });
  }

  /** Returns the tasks among the ids that still exist. */
  readSessions(sessionIds: readonly string[]): SdkSession[] {
    const rows = sessionIds.flatMap((id) => findSessionChat(id) ?? []);
    return toSdkSessions(rows, this.#context);
  }

  get #context() {
    const { runtimeId, states } = this.#deps;
    return { runtimeId, agentId, states };
  }

  /** Returns the ids of the new task. A repeated request gets the same ones, also after a restart. */
  #reserveIds({
    context: _context,
    ...request
  }: CreateSessionRequest): Promise<SessionDraftTarget> {
    const digest = canonicalJsonDigest(request);
    return this.#deps.idempotency.run('ReserveSession', digest, digest, async () => ({
      chatId: createRecordId(),
      subChatId: createRecordId(),
    }));
  }

  async #createChat(
    input: ChatCreationInput,
    resourceIdentity: SessionDraftTarget,
    { projectId, workspace }: CreateSessionRequest,
  ): Promise<void> {
    try {
      await this.#deps.creation.createChat(input, { resourceIdentity });
    } catch (error) {
      if (error instanceof LocalProjectError) throw toProjectSdkError(error);
      if (hasErrorCode(error, 'WORKSPACE_UNAVAILABLE')) {
        const [place, details] =
          projectId === undefined
            ? ['workspace', { ...workspace }]
            : ['project workspace', { projectId }];
        const message = `${place} directory is unavailable`;
        throw new DesktopSessionSdkError('INVALID_ARGUMENT', 'INVALID_REQUEST', message, details);
      }
      if (!(error instanceof ModelCatalogError)) throw error;
      const fields = { modeId: input.modelLevel, errorName: errorName(error) };
      this.#deps.log.warn('Remote session model resolution failed', fields);
      const message = 'selected model is unavailable';
      throw new DesktopSessionSdkError('UNAVAILABLE', 'RUNTIME_NOT_READY', message);
    }
  }

  /** Ends the agent of the session that has been idle for longest. */
  async #makeRoom(): Promise<void> {
    const { capacity } = this.#deps;
    for (const sessionId of capacity.activeSessionIds()) {
      if (this.#isBusy(sessionId) || !(await this.#closeIdle(sessionId)).closed) continue;
      capacity.release(sessionId);
      return;
    }
  }

  #isBusy(sessionId: string): boolean {
    const subChatId = findLatestSubChatId(sessionId);
    return subChatId !== undefined && this.#deps.sessions.hasPendingExecution(subChatId);
  }

  #probe(sessionId: string): BackendPresence {
    const subChatId = findLatestSubChatId(sessionId);
    if (subChatId === undefined) return 'absent';
    return this.#isBusy(sessionId) || this.#deps.hasAgent(subChatId) ? 'alive' : 'absent';
  }

  #readSession(sessionId: string): SdkSession | undefined {
    return this.readSessions([sessionId])[0];
  }

  #requireSession(sessionId: string): SdkSession {
    const session = this.#readSession(sessionId);
    if (!session) throw sessionNotFound(sessionId);
    return session;
  }
}
