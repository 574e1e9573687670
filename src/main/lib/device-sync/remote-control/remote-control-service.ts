import { requireChatIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { fieldsOf, readEach, textOf } from '#main/lib/agent-engines/events/wire-values.ts';
import type { ChatSessions } from '#main/lib/chat-sessions/create-chat-sessions.ts';
import type { AgentTurnEventStream } from '#main/lib/chat-sessions/turn-events/agent-turn-event-stream.ts';
import { onConversationChanged } from '#main/lib/data/chats/core/conversation-changes.ts';
import { getChatWithDetails, getSubChatById } from '#main/lib/data/chats/read-chats.ts';
import { sessionTitleChanges } from '#main/lib/data/chats/session-changes.ts';
import { getSubChatSessionInfo } from '#main/lib/data/session-history/sub-chat-session-info.ts';
import { t } from '#main/lib/desktop/language.ts';
import type { DefaultRuntimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import { DisposableStore } from '#shared/async/disposable.ts';
import type { AgentTurnEvent } from '#shared/chat-session/agent-turn-events.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import {
  createInteractionBridge,
  type InteractionBridge,
} from '../mobile-remote/frames/interactions/interaction-bridge.ts';
import {
  createProjectionContext,
  type ProjectionContext,
} from '../mobile-remote/frames/projection-context.ts';
import type { SessionFrame } from '../mobile-remote/frames/frame-records.ts';
import { projectTurnTerminalResponse, TurnProjector } from '../mobile-remote/frames/turn-frames.ts';
import { toInputId } from '../mobile-remote/prompt-dispatcher.ts';
import { ensureWorkspaceId } from '../mobile-remote/workspace-ids.ts';
import { computeRcArtifactSnapshot } from './artifacts.ts';
import {
  BUDGET_OPTION_DEFS,
  buildBudgetQuestion,
  buildCanUseToolRequest,
  parseControlRequest,
} from './control-requests.ts';
import { type AttachedSession, RcDataPlaneService } from './data-plane-service.ts';
import {
  type EnvCollectors,
  type EnvMetadataClient,
  pushEnvMetadata,
} from './environment-metadata.ts';
import { HistoryImport, type ImportClient } from './history-import.ts';
import { extractInboundUserContent, persistInboundDocuments } from './inbound-content.ts';
import type { LocalSession, RegisteredSessions } from './registered-sessions.ts';
import { SessionBridge } from './session-bridge.ts';
import { findRcMapping, noteRcBrokerEvent, putRcMapping } from './session-mapping.ts';
import type { InboundEnvelope, RemoteControlConfig } from './worker-transport.ts';

/** Each attached session costs a connection, so only the most recent ones are attached. */
const maxAttachedSessions = 20;

interface RegisterableSession extends LocalSession {
  chatId: string;
  subChatId: string;
  cwd: string;
}

/** A conversation with its remote session. */
type RemoteSession = Pick<Session, 'sessionId' | 'chatId' | 'subChatId' | 'cwd'>;

interface Session extends AttachedSession {
  chatId: string;
  bridge: SessionBridge;
  context: ProjectionContext;
  /** The running turn, if all of its events were seen. */
  followedTurnId?: string;
}

interface Deps {
  config: RemoteControlConfig;
  fetch: typeof fetch;
  registered: Pick<
    RegisteredSessions,
    | 'register'
    | 'syncTitleForRegisteredSession'
    | 'syncWorkspaceDirsForRegisteredSession'
    | 'reconcileRegisteredWorkspaceDirs'
  >;
  history: ImportClient;
  environment: { id: string; machineName: string; client: EnvMetadataClient };
  collectors: EnvCollectors;
  /** Returns the conversations that remote clients may use, the most recent first. */
  listSessions: () => readonly RegisterableSession[];
  chatSessions: Pick<ChatSessions, 'submitter' | 'sessions'>;
  interactions: DefaultRuntimeInteractionCoordinator;
  turnEvents: Pick<AgentTurnEventStream, 'subscribe'>;
  getMemoryDirectory: () => string;
  firstRetryMs?: number;
  log: CategoryLogger;
}

/** Lets remote clients follow and steer this computer's conversations over the remote-control service. */
export class RemoteControlService {
  readonly #deps: Deps;
  readonly #projector = new TurnProjector();
  readonly #sessions = new Map<string, Session>();
  readonly #plane: RcDataPlaneService;
  #running: DisposableStore | undefined;
  #interactions: InteractionBridge | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
    const { history: client, chatSessions, log } = deps;
    const createContext = this.#createContext.bind(this);
    const { catchUp, advanceWatermark } = new HistoryImport({
      client,
      createContext,
      getRunningMessageId(subChatId) {
        const turn = chatSessions.sessions.getRunningTurn(subChatId);
        const [question] = turn?.inputIds ?? [];
        return question ?? turn?.assistantMessageId;
      },
    });
    this.#plane = new RcDataPlaneService({
      catchUp,
      advanceWatermark,
      getSdkSessionId: (subChatId) => getSubChatSessionInfo(subChatId)?.sessionId,
      handlers: {
        interrupt: async ({ subChatId }) => ({
          stopped: await chatSessions.sessions.stopByUser(subChatId),
        }),
      },
      log,
    });
  }

  isAttached(subChatId: string): boolean {
    return this.#sessions.has(subChatId);
  }

  /** Registers the conversations of the running operation's user and attaches the most recent ones. */
  async enable(): Promise<void> {
    if (this.#running) return;
    const running = new DisposableStore();
    this.#running = running;
    const { registered, listSessions, environment, collectors, turnEvents, log } = this.#deps;
    const scope = requireChatIdentityScope();
    const inScope =
      <Event extends unknown[]>(listener: (...event: Event) => void) =>
      (...event: Event): void =>
        runWithChatIdentityScope(scope, () => listener(...event));
    try {
      const sessions = await this.#register(listSessions());
      if (this.#running !== running) return;
      this.#interactions = this.#followInteractions();
      running.add(() => this.#interactions?.dispose());
      running.add(turnEvents.subscribe(inScope(this.#onTurnEvent.bind(this))));
      running.add(
        sessionTitleChanges.on(
          inScope(({ subChatId, name }) => void this.#syncTitle(subChatId, name)),
        ),
      );
      running.add(
        onConversationChanged(
          inScope(({ chatId, type }) => {
            if (type === 'updated') this.#syncFolders(chatId);
            if (type === 'deleted') this.#detachTask(chatId);
          }),
        ),
      );
      const recent = sessions.slice(0, maxAttachedSessions);
      await Promise.all(recent.map((session) => this.#attach(session, running)));
      void registered.reconcileRegisteredWorkspaceDirs();
      void pushEnvMetadata(environment.client, environment.id, collectors, log);
    } catch (error) {
      // It can be enabled again.
      if (this.#running === running) await this.shutdown();
      throw error;
    }
  }

  async shutdown(): Promise<void> {
    const running = this.#running;
    this.#running = undefined;
    await running?.dispose();
  }

  /** Returns the conversations that have a remote session now. */
  async #register(sessions: readonly RegisterableSession[]): Promise<RemoteSession[]> {
    const { registered, environment } = this.#deps;
    const results = await registered.register(sessions, environment.machineName);
    const remoteIds = new Map(results.map((result) => [result.localSessionId, result.sessionId]));
    return sessions.flatMap(({ localSessionId, chatId, subChatId, cwd }) => {
      const sessionId = remoteIds.get(localSessionId);
      if (!sessionId) return [];
      const { lastBrokerEventSeq = null } = findRcMapping(sessionId) ?? {};
      putRcMapping(sessionId, { subChatId, chatId, cwd, lastBrokerEventSeq });
      return { sessionId, chatId, subChatId, cwd };
    });
  }

  /** Attaches a conversation that the user works with, in place of the one that was attached first. */
  async #attachActive(subChatId: string): Promise<void> {
    const running = this.#running;
    const active = this.#deps.listSessions().filter((session) => session.subChatId === subChatId);
    try {
      const [session] = await this.#register(active);
      if (!session || !running || this.#running !== running || this.isAttached(subChatId)) return;
      const idle = [...this.#sessions.values()].find((other) => !this.#isRunning(other.subChatId));
      if (this.#sessions.size >= maxAttachedSessions && idle) void this.#detach(idle, 'replaced');
      await this.#attach(session, running);
    } catch (error) {
      const fields = { subChatId, error: errorMessage(error) };
      this.#deps.log.warn('Failed to attach a conversation', fields);
    }
  }

  #isRunning(subChatId: string): boolean {
    return this.#deps.chatSessions.sessions.getRunningTurn(subChatId) !== undefined;
  }

  async #attach(
    { sessionId, chatId, subChatId, cwd }: RemoteSession,
    running: DisposableStore,
  ): Promise<void> {
    const { config, fetch, firstRetryMs, log } = this.#deps;
    const bridge = new SessionBridge({
      sessionId,
      subChatId,
      config,
      fetch,
      onInboundEnvelope: (envelope) => this.#receive(session, envelope),
      onInboundSeq: (sequenceNum) => noteRcBrokerEvent(sessionId, sequenceNum),
      onDisconnected: (reason) => {
        log.warn('Remote session disconnected', { sessionId, reason });
        // The next turn attaches it again.
        void this.#detach(session, reason);
      },
      onTurnComplete: () => this.#plane.handleTurnComplete(sessionId),
      getArtifactSnapshot: () => computeRcArtifactSnapshot(subChatId, cwd),
      ...(firstRetryMs !== undefined && { firstRetryMs }),
      log,
    });
    const context = this.#createContext({ chatId, subChatId, remoteSessionId: sessionId });
    const session: Session = { sessionId, chatId, subChatId, cwd, bridge, context };
    this.#sessions.set(subChatId, session);
    this.#plane.bySessionId.set(sessionId, session);
    running.add(() => this.#detach(session, 'shutdown'));
    // What happens from now on comes after the earlier messages.
    bridge.flushGate.start();
    if (await bridge.connect(findRcMapping(sessionId)?.lastBrokerEventSeq ?? 0))
      await this.#plane.runCatchUpBarrier(sessionId, subChatId, cwd);
    bridge.releaseOutbound();
  }

  async #detach({ sessionId, subChatId, bridge }: Session, reason: string): Promise<void> {
    this.#sessions.delete(subChatId);
    this.#plane.bySessionId.delete(sessionId);
    await bridge.close(reason);
  }

  #detachTask(chatId: string): void {
    for (const session of this.#sessions.values())
      if (session.chatId === chatId) void this.#detach(session, 'deleted');
  }

  #syncTitle(subChatId: string, title: string): Promise<void> {
    const attached = this.#sessions.get(subChatId);
    return attached
      ? attached.bridge.transport.patchSessionTitle(title)
      : this.#deps.registered.syncTitleForRegisteredSession(subChatId, title);
  }

  #syncFolders(chatId: string): void {
    const chat = getChatWithDetails(chatId);
    for (const { id } of chat?.subChats ?? []) {
      const { additionalDirectories } = chat!;
      void this.#deps.registered.syncWorkspaceDirsForRegisteredSession(id, additionalDirectories);
    }
  }

  #createContext({
    chatId,
    subChatId,
    remoteSessionId: sessionId,
  }: {
    chatId: string;
    subChatId: string;
    remoteSessionId: string;
  }): ProjectionContext {
    const workspaceRoot = findRcMapping(sessionId)?.cwd ?? '';
    const workspaceId = ensureWorkspaceId({ sessionId: chatId, root: workspaceRoot });
    const memoryDirectory = this.#deps.getMemoryDirectory();
    const folders = { workspaceRoot, workspaceId, memoryDirectory };
    return createProjectionContext({ sessionId, subChatId, ...folders });
  }

  #onTurnEvent(subChatId: string, event: AgentTurnEvent): void {
    const session = this.#sessions.get(subChatId);
    if (!session) {
      if (event.type === 'turn.started') void this.#attachActive(subChatId);
      return;
    }
    const { bridge, context } = session;
    const end = projectTurnTerminalResponse(event, context);
    if (event.type === 'turn.started') session.followedTurnId = event.turnId;
    if (session.followedTurnId !== event.turnId) {
      if (end) void this.#importTurn(session);
      return;
    }
    const frames = this.#projector.projectTurnEvent(event, context);
    for (const frame of end ? [...frames, end] : frames) publish(session, frame, event.turnId);
    if (event.type === 'turn.started') bridge.doReportStatus('running');
    if (end) bridge.doReportStatus('idle');
  }

  /** Copies a turn that has ended, but had begun before its conversation was attached. */
  async #importTurn({ sessionId, subChatId, cwd, bridge }: Session): Promise<void> {
    await this.#deps.chatSessions.sessions.getRunningTurn(subChatId)?.completion;
    await this.#plane.runCatchUpBarrier(sessionId, subChatId, cwd);
    if (!this.#isRunning(subChatId)) bridge.doReportStatus('idle');
  }

  async #receive(session: Session, { event_id: id, payload, ...envelope }: InboundEnvelope) {
    const control = parseControlRequest(payload);
    if (control) return this.#plane.handleControlRequest(session, control);
    if (isRecord(payload) && payload.type === 'control_response')
      return this.#answer(session, payload.response);
    await this.#startTurn(session, id ?? String(envelope.sequence_num), payload);
  }

  /** Submits a message of the remote client. The same event never starts a second turn. */
  async #startTurn(session: Session, eventId: string, payload: unknown): Promise<void> {
    const { sessionId, chatId, subChatId } = session;
    const { text, images, documents } = extractInboundUserContent({ payload });
    if (text.trim() === '' && images.length + documents.length === 0) return;
    const files = await persistInboundDocuments(chatId, documents);
    const parts: UserMessagePart[] = [
      ...(text.trim() === '' ? [] : [{ type: 'text' as const, text, literal: true }]),
      ...images.map((data) => ({ type: 'data-image' as const, data })),
      ...files.map((data) => ({ type: 'data-file' as const, data })),
    ];
    if (parts.length === 0) throw new Error('The files of the message could not be saved');
    await this.#deps.chatSessions.submitter.submit({
      chatId,
      subChatId,
      source: 'remote-control',
      userMessageId: toInputId(sessionId, eventId),
      prompt: text,
      userMessageParts: parts,
      mode: getSubChatById(subChatId)?.mode === 'plan' ? 'plan' : 'agent',
    });
  }

  /** Puts the questions and approvals of running turns to the remote clients. */
  #followInteractions(): InteractionBridge {
    const find = (sessionId: string): Session | undefined =>
      [...this.#sessions.values()].find((session) => session.sessionId === sessionId);
    return createInteractionBridge({
      interactions: this.#deps.interactions,
      resolveContext: (subChatId) => this.#sessions.get(subChatId)?.context,
      outboundTurnId: () => undefined,
      publish: (sessionId, frame) => {
        const session = find(sessionId);
        if (session && 'method' in frame && 'id' in frame) this.#ask(session, frame);
      },
      recordOutboundClosed: (sessionId, requestId) => {
        const { bridge } = find(sessionId) ?? {};
        if (!bridge?.takeApproval(requestId)) return;
        bridge.enqueueOutbound([{ type: 'control_cancel_request', request_id: requestId }]);
        if (!bridge.awaitsApproval) bridge.doReportStatus('running');
      },
    });
  }

  #ask({ bridge }: Session, { id, params }: SessionFrame & { id: unknown; params?: object }): void {
    const { toolCall, _meta } = fieldsOf(params);
    // What is not shown whole is answered at the computer.
    if (fieldsOf(fieldsOf(_meta).dovri).answerSupported === false) return;
    const { _meta: about, title, rawInput = {}, content } = fieldsOf(toolCall);
    const requestId = String(id);
    const toolName = String(fieldsOf(about).toolName);
    const budget = this.#findBudget(requestId);
    const { payload } = buildCanUseToolRequest(
      requestId,
      budget ? 'AskUserQuestion' : toolName,
      budget ? { questions: [buildBudgetQuestion(budget)] } : rawInput,
      undefined,
      { title: String(title), description: readDescription(content) },
    );
    bridge.requestApproval(requestId, payload);
    bridge.emitMetadata({
      pending_action: { request_id: requestId, tool_name: toolName, summary: title },
    });
    bridge.doReportStatus('requires_action');
  }

  #findBudget(interactionKey: string) {
    const asked = this.#deps.interactions
      .snapshot()
      .find((interaction) => interaction.interactionKey === interactionKey);
    if (asked?.kind !== 'budget') return undefined;
    const { limit, recentTools } = asked.budget;
    return { threshold: limit, toolCallCount: limit, recentTools };
  }

  /** Applies the answer to a question or an approval. It is ignored if somebody else has answered. */
  #answer({ sessionId }: Session, response: unknown): void {
    if (!isRecord(response) || typeof response.request_id !== 'string') return;
    const { request_id: id, response: answer } = response;
    const { behavior, updatedInput } = isRecord(answer) ? answer : {};
    const { answers } = isRecord(updatedInput) ? updatedInput : {};
    const stop = BUDGET_OPTION_DEFS.find(({ choice }) => choice === 'abort')!;
    const isStopped =
      this.#findBudget(id) !== undefined &&
      isRecord(answers) &&
      Object.values(answers).includes(t(stop.label));
    const optionId = behavior === 'allow' && !isStopped ? 'allow' : 'deny';
    const result = { outcome: { outcome: 'selected', optionId }, answers };
    this.#interactions?.answer(sessionId, { jsonrpc: '2.0', id, result });
  }
}

function publish({ bridge }: Session, message: SessionFrame, turnId: string): void {
  bridge.enqueueOutbound([{ type: 'session_update', turn_id: turnId, message }]);
}

/** The notes come first, because a long command or letter could end with false ones. */
function readDescription(content: unknown): string | undefined {
  const texts = readEach(content, (block) => textOf(fieldsOf(fieldsOf(block).content).text));
  return texts.toReversed().join('\n\n') || undefined;
}
