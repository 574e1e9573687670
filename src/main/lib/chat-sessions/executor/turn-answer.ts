import { randomUUID } from 'node:crypto';
import { updateChatTaskStatus } from '#main/lib/data/chats/chat-records.ts';
import { t } from '#main/lib/desktop/language.ts';
import { getMessageById } from '#main/lib/data/messages/message-lookups.ts';
import { bindLocalUnreadTurn } from '#main/lib/desktop/unread/unread-repository.ts';
import { artifactDeliveryChanges } from '#main/lib/files/artifacts/turn-presentation.ts';
import { type BoundLogger, conversationLogger } from '#shared/bound-logger.ts';
import type {
  StreamingSnapshot,
  StreamStartUserMessage,
} from '#shared/chat-session/window-events.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ToolDisplay } from '#shared/mcp/tool-display.ts';
import type { ApiError } from '#shared/messages/api-error.ts';
import type { MessageMetadata } from '#shared/messages/message.ts';
import type { SessionEvent, SessionEventOf } from '#shared/messages/session-events.ts';
import type { Contributions } from '../contributions.ts';
import type { AgentLoopDebugObserver } from '../debug-recorder/observer.ts';
import type { IdentityCompletions } from '../fan-out/identity-completions.ts';
import type { StreamErrorPrechecks } from '../fan-out/stream-error-prechecks.ts';
import { TurnStream } from '../fan-out/turn-stream.ts';
import type { ChatWindowBroadcast } from '../fan-out/window-broadcast.ts';
import type { TurnProjectorDependencies } from '../projection/projector-dependencies.ts';
import { SessionMessageTurnProjector } from '../projection/turn-projector.ts';
import type { FailedWrites } from '../recovery/failed-writes.ts';
import { toRemoteApiErrorDescriptor } from '../sdk-events/api-error-projection.ts';
import type { TurnConsumer } from '../turns/turn-extensions.ts';
import type { FinalTaskStatus, RunningTurn } from '../turns/running-turn.ts';
import { readSessionRecord, updateSessionRecord } from '../turns/session-record.ts';
import type { TurnTrace } from '../turns/turn-metrics.ts';
import { buildSafeTurnFirstOutputLogContext } from './safe-log-contexts.ts';

interface Deps {
  projection: TurnProjectorDependencies;
  windows: Pick<ChatWindowBroadcast, 'broadcastToAllWindows' | 'broadcastChatMessagesInvalidated'>;
  prechecks: StreamErrorPrechecks;
  consumers: Pick<Contributions<TurnConsumer>, 'all'>;
  completions: Pick<IdentityCompletions, 'add'>;
  failedWrites: Pick<FailedWrites, 'add'>;
  /** Returns how to show a tool call, or undefined for an engine's own tool. */
  displayCall?: (subChatId: string, toolName: string, input: unknown) => ToolDisplay | undefined;
  debug: AgentLoopDebugObserver;
  log: CategoryLogger;
}

type ArtifactLinkPublication =
  | { committed: false; delivered: false }
  | { committed: true; assistantMessageId: string; delivered: boolean };

/** Writes a turn's assistant message to the database, the windows and the registered consumers. */
export class TurnAnswer {
  readonly stream: TurnStream;
  readonly log: BoundLogger;
  readonly debug: AgentLoopDebugObserver;
  /** The last error that the model service reported. */
  apiError: ApiError | undefined;
  /** True once a manual compaction has shortened the agent's context. */
  hasCompacted = false;
  readonly trace: TurnTrace = {};
  readonly #turn: RunningTurn;
  readonly #deps: Deps;
  /** The id of the turn's first message. */
  readonly #requestSetId: string;
  #projector: SessionMessageTurnProjector;

  constructor(turn: RunningTurn, deps: Deps) {
    const { chatId, subChatId, hostTurnId: turnId } = turn;
    this.#turn = turn;
    this.#deps = deps;
    this.#requestSetId = turn.assistantMessageId;
    this.debug = deps.debug;
    this.log = conversationLogger(deps.log, subChatId, turnId);
    this.stream = new TurnStream({
      turn: {
        chatId,
        subChatId,
        turnId,
        get assistantMessageId() {
          return turn.assistantMessageId;
        },
      },
      windows: deps.windows,
      prechecks: deps.prechecks,
      debug: deps.debug,
      log: this.log,
    });
    this.#projector = this.#createProjector();
  }

  /** Stores the empty message, so that a crash before its first word still shows as an interrupted answer. */
  reserve(): void {
    this.#projector.flushAssistantSnapshot('turn-started', true);
    updateSessionRecord(this.#turn.subChatId, { streamId: this.#turn.assistantMessageId });
  }

  /** Announces the reserved message together with the user messages that it answers. */
  begin(userMessages: StreamStartUserMessage[]): void {
    updateChatTaskStatus(this.#turn.chatId, 'running');
    this.#turn.readAnswer = () => this.#getSnapshot();
    this.stream.broadcastStreamSegmentStart(userMessages);
    this.#notify((consumer) => consumer.onSegmentStart?.(this.#turn, userMessages));
  }

  /** Completes the current assistant message and starts a new one after a steered user message. */
  continueAfter(question: StreamStartUserMessage): void {
    this.write([{ type: 'finish' }]);
    this.stream.flush();
    this.#storeMessage('completed');
    this.#turn.assistantMessageId = randomUUID();
    this.#projector = this.#createProjector();
    this.reserve();
    this.begin([question]);
  }

  write(events: readonly SessionEvent[]): void {
    for (const given of events) {
      const event = this.#withDisplay(given);
      if (event.type === 'artifact-link-available') {
        this.publish(event);
        continue;
      }
      this.#observe(event);
      this.#projector.project(event);
      this.debug.observeProjectionEvent(this.#turn.subChatId, event);
      this.#deliver(event);
    }
  }

  /** Stores an artifact link and only then shows it, so that a link that was seen survives a crash. */
  publish(link: SessionEventOf<'artifact-link-available'>): ArtifactLinkPublication {
    if (!this.#projector.commitArtifactLinkForDelivery(link)) {
      return { committed: false, delivered: false };
    }
    const { assistantMessageId } = this.#turn;
    try {
      this.#deliver(link);
      this.stream.flush();
      return { committed: true, assistantMessageId, delivered: true };
    } catch (error) {
      this.log.warn('Artifact link delivery was not confirmed', { error: errorMessage(error) });
      return { committed: true, assistantMessageId, delivered: false };
    }
  }

  /** Stores the final message and the task's status. Throws if the database cannot be written. */
  store(): void {
    const { chatId, subChatId, stopped, finalStatus } = this.#turn;
    if (stopped?.error) this.write([{ type: 'error', errorText: stopped.error }]);
    this.#storeMessage(finalStatus);
    updateSessionRecord(subChatId, { streamId: null });
    updateChatTaskStatus(chatId, finalStatus);
    this.#turn.storedStatus = finalStatus;
  }

  /** Fails a turn whose message could not be stored. The message is kept in memory and stored as soon as possible. */
  markUnstored(): void {
    const { identityScope, finalStatus } = this.#turn;
    this.#deps.failedWrites.add(identityScope, (scope) => this.#storeLate(finalStatus, scope));
    const errorText = t('chatSession.answerNotStored');
    this.#turn.failure ??= { message: errorText };
    this.#turn.storedStatus = 'failed';
    this.stream.push({ type: 'error', errorText });
  }

  async announceEnd(): Promise<void> {
    const { chatId, subChatId, assistantMessageId, finalStatus: taskStatus } = this.#turn;
    const { identityKey } = this.#turn.identityScope;
    // Pages mark the answer as read when they hear of its end.
    bindLocalUnreadTurn(subChatId, assistantMessageId, this.#turn.hostTurnId);
    const completion = { identityKey, chatId, subChatId, assistantMessageId, taskStatus };
    const { eventId } = this.#deps.completions.add(completion);
    await this.stream.broadcastStreamComplete({ taskStatus, eventId });
    this.#turn.readAnswer = undefined;
  }

  #withDisplay(event: SessionEvent): SessionEvent {
    if (event.type !== 'tool-input-start' && event.type !== 'tool-input-available') return event;
    const input = event.type === 'tool-input-available' ? event.input : undefined;
    const display = this.#deps.displayCall?.(this.#turn.subChatId, event.toolName, input);
    return display ? { ...event, display } : event;
  }

  #observe(event: SessionEvent): void {
    const turn = this.#turn;
    if (event.type === 'api-error') {
      this.apiError = event;
      const descriptor = toRemoteApiErrorDescriptor(event);
      turn.failure ??= { message: event.errorMessage, descriptor };
    } else if (event.type === 'error') {
      turn.failure ??= { message: event.errorText };
    } else if (event.type === 'context-compact-result') {
      this.hasCompacted = event.status === 'success';
    } else if (event.type === 'text-delta' && event.delta !== '' && !this.trace.firstOutputAt) {
      this.trace.firstOutputAt = Date.now();
      this.log.info(
        'First assistant output received',
        buildSafeTurnFirstOutputLogContext({
          turnId: turn.hostTurnId,
          trace: this.trace,
          executionEnvironment: turn.policy.executionEnvironment,
          turnStartedAt: turn.startedAt.getTime(),
          outputAt: this.trace.firstOutputAt,
        }),
      );
    }
  }

  #deliver(event: SessionEvent): void {
    this.stream.push(event);
    this.#notify((consumer) => consumer.onEvent?.(this.#turn, event));
  }

  #notify(call: (consumer: TurnConsumer) => void): void {
    for (const consumer of this.#deps.consumers.all) {
      try {
        call(consumer);
      } catch (error) {
        this.log.warn('Failed to notify a turn consumer', { error: errorMessage(error) });
      }
    }
  }

  #storeLate(taskStatus: FinalTaskStatus, scope: LocalIdentityScope): void {
    const { chatId, subChatId, assistantMessageId } = this.#turn;
    // The user may have deleted it, or asked the question again.
    if (!getMessageById(subChatId, assistantMessageId)) return;
    this.#projector.identityScope = scope;
    this.#storeMessage(taskStatus);
    if (readSessionRecord(subChatId).streamId === assistantMessageId) {
      updateSessionRecord(subChatId, { streamId: null });
      updateChatTaskStatus(chatId, taskStatus);
    }
    const change = { subChatIds: [subChatId], reason: 'external' };
    this.#deps.windows.broadcastChatMessagesInvalidated(change);
  }

  #storeMessage(taskStatus: FinalTaskStatus): void {
    const { chatId, subChatId } = this.#turn;
    const status = taskStatus === 'interrupted' ? 'cancelled' : taskStatus;
    this.#projector.project({ type: 'message-metadata', messageMetadata: this.#attribution() });
    this.#projector.flushAssistantSnapshot('turn-ended', true, status, taskStatus);
    const { parts } = this.#projector.getSnapshot();
    if (parts.some(({ type }) => type === 'artifact')) {
      const { identityScope } = this.#projector;
      artifactDeliveryChanges.emit({ identityScope, chatId, subChatId });
    }
  }

  /** Returns what the user's feedback on the answer refers to. */
  #attribution(): MessageMetadata {
    const { subChatId, assistantMessageId } = this.#turn;
    const { sessionId } = readSessionRecord(subChatId);
    return {
      source: 'sdk-projection',
      assistantMessageId,
      requestSetId: this.#requestSetId,
      ...(sessionId && { sessionId }),
    };
  }

  #createProjector(): SessionMessageTurnProjector {
    const { chatId, subChatId, hostTurnId, assistantMessageId, identityScope } = this.#turn;
    return new SessionMessageTurnProjector(
      { chatId, subChatId, assistantMessageId, identityScope, presentationId: hostTurnId },
      this.#deps.projection,
    );
  }

  #getSnapshot(): Omit<StreamingSnapshot, 'pendingInteractions'> {
    const { chatId, subChatId, hostTurnId, assistantMessageId } = this.#turn;
    // Flushed first, so that the sequence number covers everything in the snapshot.
    const sequence = this.stream.flush();
    const { parts, currentTextAcc, messageMetadata } = this.#projector.getSnapshot();
    return {
      chatId,
      subChatId,
      turnId: hostTurnId,
      assistantMessageId,
      status: 'streaming',
      sequence,
      parts: this.#deps.prechecks.filterVisibleParts(subChatId, parts),
      currentTextAcc,
      messageMetadata,
    };
  }
}
