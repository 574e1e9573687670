import type { ServiceClientOptions } from '#main/auth/api/service-client.ts';
import { requireChatIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { ChatSessions } from '#main/lib/chat-sessions/create-chat-sessions.ts';
import type { ChatCreation } from '#main/lib/chat-sessions/lifecycle/chat-creation.ts';
import type { AgentTurnEventStream } from '#main/lib/chat-sessions/turn-events/agent-turn-event-stream.ts';
import { onConversationChanged } from '#main/lib/data/chats/core/conversation-changes.ts';
import { conversationBranchCreations } from '#main/lib/data/chats/session-changes.ts';
import {
  readBackendHandle,
  setSubChatAcpBackendHandle,
} from '#main/lib/data/chats/sub-chat-sessions.ts';
import { readRecentMessages } from '#main/lib/data/messages/recent-messages.ts';
import type { TurnInputRepository } from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import { getSessionUnread } from '#main/lib/desktop/unread/session-unread.ts';
import { artifactDeliveryChanges } from '#main/lib/files/artifacts/turn-presentation.ts';
import type { DefaultRuntimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import { getScheduledTasks } from '#main/lib/scheduled-tasks/scheduled-tasks.ts';
import { DisposableStore } from '#shared/async/disposable.ts';
import type { RequestId } from '#shared/embedded-apps/json-rpc.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { openAssistantAccess } from '../assistant-access/assistant-access.ts';
import {
  type AcpConsumerDescriptor,
  dispatchableAcpMethods,
  registerAcpConsumer,
  unregisterAcpConsumer,
} from '../session-sdk/acp-consumers.ts';
import { createIdempotencyStore, IdempotencyManager } from '../session-sdk/idempotency.ts';
import type { SessionSdkProviders } from '../session-sdk/session-sdk.ts';
import { sessionNotFound } from './activate-session.ts';
import { createArtifactProvider } from './artifact-provider.ts';
import { ArtifactTransferManager } from './artifact-transfers.ts';
import { buildSignalFrame, projectArtifactPaths, updateFrame } from './frames/frame-records.ts';
import { collectMessageArtifactPaths } from './frames/history.ts';
import { createExecutionContextProvider } from './frames/interactions/execution-context.ts';
import { InteractionBridge } from './frames/interactions/interaction-bridge.ts';
import {
  createRemoteFeedbackBridge,
  remoteFeedbackReceivers,
} from './frames/interactions/remote-feedback.ts';
import { createProjectionContext, type ProjectionContext } from './frames/projection-context.ts';
import { createProjectSdkHost } from './project-host.ts';
import { PromptDispatcher, requireSubChatId } from './prompt-dispatcher.ts';
import { projectQueue } from './queue-projection.ts';
import { createSessionCapacity, defaultSessionLimit } from './session-capacity.ts';
import { LocalSessionHost } from './session-host.ts';
import type { PublishSessionEvent } from './session-log.ts';
import { findLatestSubChatId, SessionLogs } from './session-logs.ts';
import { readWorkspaceRoot } from './session-rows.ts';
import { ensureWorkspaceId } from './workspace-ids.ts';

const mobileRemoteConsumer: AcpConsumerDescriptor = {
  id: 'mobile-remote',
  access: 'device-gateway',
  runtimeMethods: [
    'activateSession',
    'archiveProjectSessions',
    'archiveSession',
    'createProject',
    'createSession',
    'dispatchAcp',
    'getExecutionContext',
    'getSession',
    'inspectArtifact',
    'listSessionEvents',
    'listSessions',
    'removeProject',
    'updateProject',
    'updateSession',
    'uploadArtifact',
  ],
  acpMethods: dispatchableAcpMethods,
  maxActiveWritersPerSession: 1,
  maxActiveSessions: defaultSessionLimit,
};

export interface MobileRemoteDeps {
  runtimeId: string;
  chatSessions: Pick<ChatSessions, 'submitter' | 'sessions' | 'queue' | 'extensions'>;
  creation: Pick<ChatCreation, 'createChat'>;
  inputs: Pick<TurnInputRepository, 'getSnapshot' | 'getSubmission'>;
  interactions: DefaultRuntimeInteractionCoordinator;
  turnEvents: Pick<AgentTurnEventStream, 'subscribe'>;
  /** Returns whether the conversation's agent has a running process. */
  hasAgent: (subChatId: string) => boolean;
  /** Closes the conversation's agent. Returns false if it still works, also in the background. */
  closeIdleAgent: (subChatId: string) => Promise<boolean>;
  /** Returns the folder of the agent's memory, whose place phones do not learn. */
  getMemoryDirectory: () => string;
  /** Says in plain words what a command does that waits for approval. Returns null if that is not known. */
  explainCommand: (command: { subChatId: string; toolUseId: string }) => Promise<string | null>;
  /** Marks answers that the user has seen on a phone as read. */
  markRead: (answers: { chatId: string; subChatId: string; messageIds: string[] }) => unknown;
  publish: PublishSessionEvent;
  /** Whether the user's personal assistant may work with the tasks too. */
  hasAssistantAccess: boolean;
  /** Replaces the signed-in account's session for uploads. */
  createApiSession?: ServiceClientOptions['createSession'];
  log: CategoryLogger;
}

export interface MobileRemote {
  providers: SessionSdkProviders;
  host: LocalSessionHost;
  /** Continues the logs that the last end of the application has cut off. Call it once events can be published. */
  start(): Promise<void>;
  dispose(): Promise<void>;
}

/** Connects what lets phones work with the tasks of the running operation's user. */
export function assembleMobileRemote(deps: MobileRemoteDeps): MobileRemote {
  const { runtimeId, chatSessions, inputs, interactions, publish, log } = deps;
  const { sessions } = chatSessions;
  const scope = requireChatIdentityScope();
  const stopping = new AbortController();
  const ending = new DisposableStore();

  const createContext = (
    session: { sessionId: string; subChatId: string },
    promptRequestId?: RequestId,
  ): ProjectionContext => {
    const workspaceRoot = readWorkspaceRoot(session.sessionId);
    const workspaceId = ensureWorkspaceId({ sessionId: session.sessionId, root: workspaceRoot });
    const memoryDirectory = deps.getMemoryDirectory();
    const folders = { workspaceRoot, workspaceId, memoryDirectory };
    return createProjectionContext({ ...session, ...folders, promptRequestId });
  };
  const logs = new SessionLogs({
    runtimeId,
    scope,
    signal: stopping.signal,
    publish,
    sessions,
    createContext,
    onContinued: (sessionId) => queues.publish(sessionId, true),
    log,
  });
  const publishSignal = (sessionId: string, kind: string): void =>
    logs.append(sessionId, buildSignalFrame({ kind, sessionId }));
  const queues = new QueuePublisher({ logs, inputs, createContext });

  logs.followRunningTurns();
  const bridge = new InteractionBridge({
    interactions,
    resolveContext: (subChatId) => logs.getContext(subChatId),
    outboundTurnId: (subChatId) => logs.getOutboundTurnId(subChatId),
    publish: (sessionId, frame, turnId) => logs.append(sessionId, frame, turnId),
    resolveCommandIntent: async ({ subChatId, toolCallId: toolUseId }) => {
      // Nobody would read it.
      const isFollowed = logs.isOpen(logs.getContext(subChatId)?.sessionId ?? '');
      return isFollowed ? deps.explainCommand({ subChatId, toolUseId }) : null;
    },
  });
  ending.add(() => bridge.dispose());

  const host = new LocalSessionHost({
    runtimeId,
    states: { sessions, interactions, unread: getSessionUnread() },
    sessions,
    closeIdleAgent: deps.closeIdleAgent,
    hasAgent: deps.hasAgent,
    ensureBackendHandle: (sessionId) => ensureBackendHandle(sessionId, log),
    creation: deps.creation,
    startFirstTurn: (sessionId, turn) => dispatcher.startFirstTurn(sessionId, turn),
    logs,
    markRead: deps.markRead,
    publishSignal,
    capacity: createSessionCapacity({ log }),
    idempotency: new IdempotencyManager({ store: createIdempotencyStore(scope) }),
    log,
  });
  const feedback = createRemoteFeedbackBridge({
    assertAccess: requireSubChatId,
    async start(...request) {
      const [submit] = remoteFeedbackReceivers.all;
      if (!submit) throw new Error('This product takes no feedback');
      await submit(...request);
    },
    publish(sessionId, remoteFeedback) {
      const _meta = { dovri: { direction: 'update', remoteFeedback } };
      logs.append(
        sessionId,
        updateFrame({ sessionId }, { sessionUpdate: 'session_info_update', _meta }),
      );
    },
    onError: (error) =>
      log.warn('Failed to submit feedback from a phone', { error: errorMessage(error) }),
  });
  const dispatcher = new PromptDispatcher({
    submitter: chatSessions.submitter,
    sessions,
    queue: chatSessions.queue,
    inputs,
    host,
    logs,
    answer: (sessionId, message) => bridge.answer(sessionId, message),
    acceptFeedback: feedback.accept,
    publishQueue: (sessionId) => queues.publish(sessionId),
    log,
  });

  const publishQueue = (sessionId: string): void =>
    runWithChatIdentityScope(scope, () => queues.publish(sessionId));
  const inScope =
    <Event>(listener: (event: Event) => void) =>
    (event: Event): void =>
      runWithChatIdentityScope(scope, () => listener(event));
  ending.add(
    deps.turnEvents.subscribe((subChatId, event) => {
      logs.onTurnEvent(subChatId, event);
      const sessionId = logs.getContext(subChatId)?.sessionId;
      // The message has left the queue.
      if (event.type === 'user.message' && sessionId !== undefined) publishQueue(sessionId);
    }),
  );
  ending.add(
    conversationBranchCreations.on(
      inScope(({ chatId }) => {
        if (logs.isOpen(chatId)) logs.replace(chatId, 'new-conversation');
      }),
    ),
  );
  ending.add(
    onConversationChanged(
      inScope(({ chatId, type }) => {
        if (type === 'updated' && logs.isOpen(chatId)) queues.publish(chatId);
      }),
    ),
  );
  ending.add(
    artifactDeliveryChanges.on(
      inScope(({ chatId, subChatId }) => {
        const context = logs.getContext(subChatId);
        const [answer] = context ? readRecentMessages({ subChatId, limit: 1 }).messages : [];
        if (!context || !answer) return;
        const paths = collectMessageArtifactPaths(answer, context.redact.workspaceRoot);
        for (const link of projectArtifactPaths(paths, context))
          logs.append(chatId, link, logs.getOutboundTurnId(subChatId));
      }),
    ),
  );
  const artifactHost = new ArtifactTransferManager({
    provider: createArtifactProvider(),
    createSession: deps.createApiSession,
  });
  ending.add(() => artifactHost.stopAll());
  const assistant = deps.hasAssistantAccess
    ? openAssistantAccess({
        extensions: chatSessions.extensions,
        turnEvents: deps.turnEvents,
        host,
        createContext,
      })
    : undefined;
  if (assistant) ending.add(assistant.dispose);
  registerAcpConsumer(mobileRemoteConsumer);
  ending.add(() => unregisterAcpConsumer(mobileRemoteConsumer.id));

  return {
    host,
    providers: {
      sessionHost: host,
      acpDispatcher: dispatcher,
      executionContextProvider: createExecutionContextProvider({
        readBarrier: (_sessionId, read) => read(),
        readRuntimeState: async (sessionId) =>
          (await host.getSession({ sessionId })).session.runtimeState,
        readCurrentTurnId: (sessionId) =>
          logs.getOutboundTurnId(findLatestSubChatId(sessionId) ?? '') ?? null,
        readPending: (sessionId) => bridge.pending(sessionId),
      }),
      artifactHost,
      projectHost: createProjectSdkHost((id) => getScheduledTasks().cronService.deleteProject(id)),
      ...assistant?.providers,
      capabilities: { permissionResponseById: true, sessionUpdate: true },
    },
    start: () => logs.resumeOpenLogs(),
    async dispose() {
      try {
        runWithChatIdentityScope(scope, () => logs.recordRestartInterruptions());
      } catch (error) {
        // The user has left. Their turns are looked at again when they return.
        log.info('Could not note the running turns', { error: errorMessage(error) });
      }
      stopping.abort();
      logs.dispose();
      await ending.dispose();
    },
  };
}

/** Returns the id under which phones know the agent of the session. It stays the same. */
export function ensureBackendHandle(sessionId: string, log: CategoryLogger): string {
  const subChatId = findLatestSubChatId(sessionId);
  if (subChatId === undefined) throw sessionNotFound(sessionId, 'no sub chat for this session');
  const known = readBackendHandle(subChatId);
  if (known !== undefined) return known;
  const backendHandle = `backend-${crypto.randomUUID()}`;
  setSubChatAcpBackendHandle({ id: subChatId, backendHandle });
  log.info('Real backend minted and persisted a handle for an existing session', {
    sessionId,
    subChatId,
    handle: backendHandle,
  });
  return backendHandle;
}

interface QueueDeps {
  logs: Pick<SessionLogs, 'append' | 'getOutboundTurnId'>;
  inputs: Pick<TurnInputRepository, 'getSnapshot'>;
  createContext: (session: { sessionId: string; subChatId: string }) => ProjectionContext;
}

/** Shows phones which messages wait in a session. */
class QueuePublisher {
  readonly #deps: QueueDeps;
  /** What was published last, by session. */
  readonly #shown = new Map<string, string>();

  constructor(deps: QueueDeps) {
    this.#deps = deps;
  }

  /** Publishes the queue if it has changed. Set `isStale` if the log may hold another one. */
  publish(sessionId: string, isStale = false): void {
    const { logs, inputs, createContext } = this.#deps;
    const subChatId = findLatestSubChatId(sessionId);
    if (subChatId === undefined) return;
    const snapshot = inputs.getSnapshot(subChatId);
    if (snapshot.items.length === 0 && !this.#shown.has(sessionId) && !isStale) return;
    const queue = projectQueue(snapshot, {
      capabilities: { resume: snapshot.paused, remove: true },
      activeTurnId: logs.getOutboundTurnId(subChatId) ?? null,
      projection: createContext({ sessionId, subChatId }),
    });
    const { revision: _revision, activeTurnId: _turnId, ...visible } = queue;
    const text = JSON.stringify(visible);
    if (this.#shown.get(sessionId) === text) return;
    if (queue.items.length > 0) this.#shown.set(sessionId, text);
    else if (!this.#shown.delete(sessionId) && !isStale) return;
    const _meta = { dovri: { direction: 'update', queue } };
    const frame = updateFrame({ sessionId }, { sessionUpdate: 'session_info_update', _meta });
    logs.append(sessionId, frame);
  }
}
