import { desc, eq, sql } from 'drizzle-orm';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { ChatSessionService } from '#main/lib/chat-sessions/turns/chat-session-service.ts';
import type { RunningTurn } from '#main/lib/chat-sessions/turns/running-turn.ts';
import { subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { migrateSubChatOnDemand } from '#main/lib/data/messages/legacy-messages.ts';
import { readRecentMessages } from '#main/lib/data/messages/recent-messages.ts';
import { assertChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { delay } from '#shared/async/abort.ts';
import type { AgentTurnEvent } from '#shared/chat-session/agent-turn-events.ts';
import type { JsonRpcMessage, RequestId } from '#shared/embedded-apps/json-rpc.ts';
import { errorMessage } from '#shared/errors.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { DesktopSessionSdkError } from '../session-sdk/errors.ts';
import { sessionEventStore } from '../session-sdk/event-store.ts';
import {
  getSessionEventStream,
  rotateEventStream,
  type SessionEventStream,
  setBackfillProgress,
} from '../session-sdk/event-streams.ts';
import { hasConversationEvents } from './frames/history.ts';
import type { ProjectionContext } from './frames/projection-context.ts';
import {
  outboundTurnId,
  projectTurnTerminalResponse,
  TurnProjector,
} from './frames/turn-frames.ts';
import {
  changeOpenEntries,
  listOpenConversations,
  type OpenOutboundEntry,
  readOpenEntries,
  readStartupInterruption,
  recordRestartInterruptions,
  retireStartupInterruption,
} from './restart-interruptions.ts';
import { appendHistory, findHistoryEnd } from './session-history.ts';
import { type LogEntry, type PublishSessionEvent, SessionLogWriter } from './session-log.ts';

/** Texts arrive in small pieces, which are joined for this long. */
const joinTextMs = 40;
/** A phone asks again after this time. */
const openTimeoutMs = 5000;
/** From this size on, a turn that no phone follows is written to the log instead of being kept in memory. */
const maxHeldLength = 4 * 1024 * 1024;
const internalError = -32_603;

const incompleteProgress = { backfillState: 'partial', backfillCursorMessageId: null };

type Delta = Extract<AgentTurnEvent, { type: 'assistant.delta' }>;

/** A running turn whose events were all seen. */
interface LiveTurn {
  sessionId: string;
  context: ProjectionContext;
  /** The turn's id in the log. */
  outboundTurnId: string;
  /** What waits until the log is opened. */
  held: LogEntry[];
  heldLength: number;
  /**
   * Whether the log tells it while it runs. Of other turns, the log has only the questions: they belong to another
   * conversation, or their beginning was not seen.
   */
  isTold: boolean;
  /** Whether the turn has said or done something. */
  hasBegun: boolean;
  /** Text that waits for more. */
  text?: { delta: Delta; timer: NodeJS.Timeout } | undefined;
}

interface OpenLog {
  subChatId: string;
  opened: Promise<void>;
  /** Set once the earlier messages are in the log. */
  writer?: SessionLogWriter;
  /** What happened in the meantime. */
  waiting: LogEntry[];
}

interface Deps {
  runtimeId: string;
  scope: LocalIdentityScope;
  signal: AbortSignal;
  publish: PublishSessionEvent;
  sessions: Pick<ChatSessionService, 'getRunningTaskIds' | 'getRunningTurn'>;
  createContext: (
    session: { sessionId: string; subChatId: string },
    promptRequestId?: RequestId,
  ) => ProjectionContext;
  /** Called when a log goes on that an earlier run of the application has begun. */
  onContinued: (sessionId: string) => void;
  log: CategoryLogger;
}

/**
 * Writes the logs in which other devices read the tasks. A log begins when a device first opens its task, with the
 * messages that are there, and then gets every turn.
 */
export class SessionLogs {
  readonly #deps: Deps;
  readonly #projector = new TurnProjector();
  readonly #logs = new Map<string, OpenLog>();
  /** By conversation. */
  readonly #turns = new Map<string, LiveTurn>();
  /** Sessions whose log misses something of the running turn. */
  readonly #incomplete = new Set<string>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Has devices see the questions of the turns that are running already. */
  followRunningTurns(): void {
    for (const subChatId of this.#deps.sessions.getRunningTaskIds()) this.#begin(subChatId, true);
  }

  /** Resolves once the log of the session is complete. Fails with "RUNTIME_NOT_READY" if that takes long. */
  async prepare(sessionId: string): Promise<void> {
    const timer = new AbortController();
    const expired = delay(openTimeoutMs, timer.signal).then(
      () => false,
      () => false,
    );
    const opened = this.open(sessionId).then(
      () => true,
      (error: unknown) => {
        if (error instanceof DesktopSessionSdkError) throw error;
        this.#logFailure('Failed to open the log of a session', sessionId, error);
        return false;
      },
    );
    try {
      if (await Promise.race([opened, expired])) return;
    } finally {
      timer.abort();
    }
    throw new DesktopSessionSdkError(
      'UNAVAILABLE',
      'RUNTIME_NOT_READY',
      'session history backfill is not complete',
    );
  }

  /** Opens the log of a session, or returns the opening that has begun. */
  open(sessionId: string): Promise<void> {
    const known = this.#logs.get(sessionId);
    if (known) return known.opened;
    assertChatIdentityAccess(sessionId);
    const subChatId = findLatestSubChatId(sessionId);
    if (subChatId === undefined) {
      throw new DesktopSessionSdkError('NOT_FOUND', 'SESSION_NOT_FOUND', 'no such session');
    }
    const log: OpenLog = { subChatId, opened: Promise.resolve(), waiting: [] };
    this.#logs.set(sessionId, log);
    log.opened = this.#open(sessionId, log).catch((error: unknown) => {
      if (this.#logs.get(sessionId) === log) this.#logs.delete(sessionId);
      throw error;
    });
    return log.opened;
  }

  /** Tells the devices of the turns that the last end of the application has cut off. */
  async resumeOpenLogs(): Promise<void> {
    for (const { sessionId } of listOpenConversations()) {
      try {
        await this.open(sessionId);
      } catch (error) {
        this.#logFailure('Failed to continue the log of a session', sessionId, error);
      }
    }
  }

  /** Starts the log of a session anew, because the task has a new conversation or the log misses something. */
  replace(sessionId: string, reason: 'new-conversation' | 'gap'): void {
    const rotation = rotateEventStream(sessionId, reason);
    if (rotation.status === 'stream_not_found') {
      this.#deps.log.debug('No event stream to rotate', { sessionId });
      return;
    }
    const { eventStreamId, previousEventStreamId } = rotation;
    this.#deps.log.info('Rotated event stream', {
      sessionId,
      reason,
      eventStreamId,
      previousEventStreamId,
    });
    const log = this.#logs.get(sessionId);
    if (!log) return;
    log.writer?.fence();
    this.#logs.delete(sessionId);
    const turn = this.#turns.get(log.subChatId);
    // The beginning of the running turn is lost with the old log.
    if (turn && (turn.hasBegun || reason === 'new-conversation')) turn.isTold = false;
    this.#reopen(sessionId);
  }

  onTurnEvent(subChatId: string, event: AgentTurnEvent): void {
    const { scope, signal } = this.#deps;
    if (signal.aborted) return;
    runWithChatIdentityScope(scope, () => {
      if (event.type === 'turn.started') this.#begin(subChatId);
      const turn = this.#turns.get(subChatId);
      if (turn) this.#follow(turn, event);
      if (!isTerminal(event)) return;
      this.#turns.delete(subChatId);
      this.#end(subChatId, turn);
    });
  }

  /** Adds a message to the log, or to what is kept of the running turn until the log is opened. */
  append(sessionId: string, jsonRpcMessage: JsonRpcMessage, turnId?: string): void {
    const turns = this.#findTurns(sessionId);
    // What the agent has written comes before its question.
    for (const turn of turns) this.#flushText(turn);
    this.#append(sessionId, jsonRpcMessage, { turnId, turn: turns[0] });
  }

  #append(
    sessionId: string,
    jsonRpcMessage: JsonRpcMessage,
    { turnId, turn }: { turnId?: string | undefined; turn?: LiveTurn | undefined },
  ): void {
    const log = this.#logs.get(sessionId);
    const entry: LogEntry = { jsonRpcMessage, turnId, occurredAt: new Date().toISOString() };
    if (log?.writer) {
      if (log.writer.isFenced) return;
      try {
        log.writer.append(entry);
      } catch (error) {
        // The log is written anew after the turn.
        this.#logFailure('Failed to write the log of a session', sessionId, error);
        log.writer.fence();
        this.#incomplete.add(sessionId);
      }
    } else if (log) log.waiting.push(entry);
    else if (turn) this.#hold(turn, entry);
  }

  isOpen(sessionId: string): boolean {
    return this.#logs.has(sessionId);
  }

  getContext(subChatId: string): ProjectionContext | undefined {
    return this.#turns.get(subChatId)?.context;
  }

  /** Returns the id that the running turn has in the log, if the log tells it. */
  getOutboundTurnId(subChatId: string): string | undefined {
    return this.#findTold(subChatId)?.outboundTurnId;
  }

  /** Notes which turns may be cut off, before the connection to the other devices ends. Returns their number. */
  recordRestartInterruptions(): number {
    const { runtimeId, log } = this.#deps;
    const running = [...this.#turns.values()]
      .filter(({ sessionId, isTold }) => isTold && this.#logs.has(sessionId))
      .map(({ sessionId, context: { subChatId } }) => ({ runtimeId, sessionId, subChatId }));
    const count = recordRestartInterruptions(running);
    if (count > 0) {
      const fields = { count, of: running.length };
      log.info('Recorded restart interruptions for in-flight remote turns', fields);
    }
    return count;
  }

  dispose(): void {
    for (const { text } of this.#turns.values()) clearTimeout(text?.timer);
    for (const { writer } of this.#logs.values()) writer?.fence();
    this.#turns.clear();
    this.#logs.clear();
  }

  async #open(sessionId: string, log: OpenLog): Promise<void> {
    const { runtimeId, publish, signal } = this.#deps;
    const { subChatId } = log;
    migrateSubChatOnDemand(subChatId);
    // Until the first wait, nothing can happen in the turn.
    const turn = this.#findTold(subChatId);
    for (const live of this.#findTurns(sessionId)) {
      // A newer conversation may have begun since.
      if (live.isTold && live !== turn) [live.isTold, live.held] = [false, []];
      log.waiting.push(...live.held.splice(0));
    }
    sessionEventStore.ensureSessionStream({ runtimeId, sessionId });
    let stream = getSessionEventStream(runtimeId, sessionId)!;
    const createWriter = (): SessionLogWriter => new SessionLogWriter(stream, publish);
    let writer = createWriter();
    const end = findHistoryEnd(subChatId, this.#findFirstMessageId(subChatId));
    const hasToldAll =
      this.#endInterruptedTurns(stream, subChatId, writer) ||
      (stream.backfillState === 'complete' && stream.backfillCursorMessageId === end.messageId);
    if (!hasToldAll) {
      // What is missing belongs before the events that are there.
      if (hasConversationEvents(stream)) rotateEventStream(sessionId, 'gap');
      stream = getSessionEventStream(runtimeId, sessionId)!;
      writer = createWriter();
      setBackfillProgress(stream, incompleteProgress);
      const context = this.#deps.createContext({ sessionId, subChatId });
      await appendHistory(context, end, {
        append: (entry) => writer.append(entry),
        isUnfinished: !turn && this.#deps.sessions.getRunningTurn(subChatId) !== undefined,
        signal,
      });
    }
    if (this.#logs.get(sessionId) !== log) return;
    for (const entry of log.waiting.splice(0)) writer.append(entry);
    log.writer = writer;
    const running = this.#turns.get(subChatId);
    if (running) this.#noteOpenTurn(running);
    const isUntold = !running?.isTold && this.#deps.sessions.getRunningTurn(subChatId);
    if (isUntold) this.#incomplete.add(sessionId);
    this.#noteProgress(sessionId, log);
    if (hasToldAll) this.#deps.onContinued(sessionId);
  }

  #begin(subChatId: string, hasBegun = false): void {
    const { sessions, scope, createContext } = this.#deps;
    const turn = sessions.getRunningTurn(subChatId);
    if (!turn || !isSameIdentityScope(turn.identityScope, scope)) return;
    const { chatId: sessionId } = turn;
    const context = createContext({ sessionId, subChatId }, readPromptRequestId(turn));
    const live: LiveTurn = {
      sessionId,
      context,
      outboundTurnId: outboundTurnId(turn.hostTurnId, context),
      held: [],
      heldLength: 0,
      isTold: !hasBegun && subChatId === findLatestSubChatId(sessionId),
      hasBegun,
    };
    this.#turns.set(subChatId, live);
    if (!live.isTold) return;
    if (this.#logs.get(sessionId)?.writer) this.#noteOpenTurn(live);
    else if (this.#hasLog(sessionId)) this.#reopen(sessionId);
  }

  #follow(turn: LiveTurn, event: AgentTurnEvent): void {
    if (!turn.isTold) return;
    if (event.type === 'assistant.delta' && !event.contentBlock) {
      const { text } = turn;
      if (text?.delta.segmentId === event.segmentId) {
        text.delta = { ...text.delta, text: text.delta.text + event.text };
        return;
      }
      this.#flushText(turn);
      const timer = setTimeout(() => {
        runWithChatIdentityScope(this.#deps.scope, () => this.#flushText(turn));
      }, joinTextMs);
      turn.text = { delta: event, timer };
      return;
    }
    this.#flushText(turn);
    this.#project(turn, event);
  }

  #flushText(turn: LiveTurn): void {
    const { text } = turn;
    if (!text) return;
    clearTimeout(text.timer);
    turn.text = undefined;
    this.#project(turn, text.delta);
  }

  #project(turn: LiveTurn, event: AgentTurnEvent): void {
    const { sessionId, context } = turn;
    if (event.type === 'user.message' && !turn.hasBegun)
      this.#checkContinuity(turn, event.messageId);
    const frames: JsonRpcMessage[] = this.#projector.projectTurnEvent(event, context);
    const response = projectTurnTerminalResponse(event, context);
    turn.hasBegun ||= event.type !== 'turn.started';
    for (const frame of response ? [...frames, response] : frames) {
      this.#append(sessionId, frame, { turnId: turn.outboundTurnId, turn });
    }
  }

  /** A question that is asked again replaces what the log tells after it. */
  #checkContinuity({ sessionId, context }: LiveTurn, questionId: string): void {
    if (!this.#logs.get(sessionId)?.writer) return;
    const stream = getSessionEventStream(this.#deps.runtimeId, sessionId);
    const { messageId } = findHistoryEnd(context.subChatId, questionId);
    if (stream?.backfillCursorMessageId === messageId) return;
    this.#incomplete.add(sessionId);
    if (stream) setBackfillProgress(stream, incompleteProgress);
  }

  #hold(turn: LiveTurn, entry: LogEntry): void {
    turn.held.push(entry);
    turn.heldLength += JSON.stringify(entry.jsonRpcMessage).length;
    if (turn.heldLength > maxHeldLength) this.#reopen(turn.sessionId);
  }

  #end(subChatId: string, turn: LiveTurn | undefined): void {
    const sessionId = turn?.sessionId ?? this.#findSession(subChatId);
    const log = sessionId !== undefined && this.#logs.get(sessionId);
    if (!log || log.subChatId !== subChatId) return;
    changeOpenEntries(subChatId, () => []);
    if (this.#incomplete.delete(sessionId)) this.replace(sessionId, 'gap');
    else if (log.writer) this.#noteProgress(sessionId, log);
  }

  /** Records up to which message the log is complete, so that a gap is noticed later. */
  #noteProgress(sessionId: string, { subChatId }: OpenLog): void {
    const stream = getSessionEventStream(this.#deps.runtimeId, sessionId);
    if (!stream) return;
    // If the application ends before the turn does, the log is written anew.
    if (this.#incomplete.has(sessionId)) return setBackfillProgress(stream, incompleteProgress);
    const { messageId } = findHistoryEnd(subChatId, this.#findFirstMessageId(subChatId));
    const progress = { backfillState: 'complete', backfillCursorMessageId: messageId };
    setBackfillProgress(stream, progress);
  }

  /** Returns the first message of the running turn, if all of the turn's events were seen. */
  #findFirstMessageId(subChatId: string): string | undefined {
    const turn = this.#deps.sessions.getRunningTurn(subChatId);
    if (!turn || !this.#findTold(subChatId)) return undefined;
    const [question] = turn.inputIds;
    return question ?? turn.assistantMessageId;
  }

  #noteOpenTurn({ sessionId, context, outboundTurnId: id }: LiveTurn): void {
    const { subChatId, promptRequestId } = context;
    const { runtimeId, sessions } = this.#deps;
    const turnId = sessions.getRunningTurn(subChatId)?.hostTurnId;
    if (turnId === undefined) return;
    const entry: OpenOutboundEntry = {
      type: 'turn',
      runtimeId,
      namespace: 'mobile-remote',
      sessionId,
      subChatId,
      outboundTurnId: id,
      turnId,
      openedAt: Date.now(),
      ...(promptRequestId !== undefined && { promptRequestId }),
    };
    changeOpenEntries(subChatId, () => [entry]);
  }

  /**
   * Ends the turns in the log that the end of the application has cut off. Returns false if there are none, or if the log
   * misses how they went on.
   */
  #endInterruptedTurns(
    { runtimeId, sessionId, backfillState }: SessionEventStream,
    subChatId: string,
    writer: SessionLogWriter,
  ): boolean {
    const running = this.#deps.sessions.getRunningTurn(subChatId)?.hostTurnId;
    const open = readOpenEntries(subChatId);
    const cutOff = open.filter((entry) => entry.type === 'turn' && entry.turnId !== running);
    const interruption = readStartupInterruption(runtimeId, sessionId);
    if (cutOff.length === 0 && !interruption) return false;
    const wasInterrupted = interruption !== undefined && isLastAnswerInterrupted(subChatId);
    const isTold = wasInterrupted && backfillState === 'complete' && running === undefined;
    if (isTold) {
      for (const entry of cutOff) {
        const { outboundTurnId: id } = entry;
        const error = { code: internalError, message: 'interrupted' };
        writer.append({ jsonRpcMessage: { jsonrpc: '2.0', id, error }, turnId: id });
      }
    }
    changeOpenEntries(subChatId, (entries) => entries.filter((entry) => !cutOff.includes(entry)));
    if (interruption) retireStartupInterruption(interruption);
    return isTold;
  }

  /** Opens a log without anybody waiting for it. */
  #reopen(sessionId: string): void {
    const opened = (async () => this.open(sessionId))();
    opened.catch((error: unknown) => {
      this.#logFailure('Failed to open the log of a session', sessionId, error);
    });
  }

  #hasLog(sessionId: string): boolean {
    const stream = getSessionEventStream(this.#deps.runtimeId, sessionId);
    return typeof stream?.backfillState === 'string';
  }

  #findTold(subChatId: string): LiveTurn | undefined {
    const turn = this.#turns.get(subChatId);
    return turn?.isTold ? turn : undefined;
  }

  #findTurns(sessionId: string): LiveTurn[] {
    return [...this.#turns.values()].filter((live) => live.sessionId === sessionId);
  }

  #findSession(subChatId: string): string | undefined {
    for (const [sessionId, log] of this.#logs) if (log.subChatId === subChatId) return sessionId;
    return undefined;
  }

  #logFailure(message: string, sessionId: string, error: unknown): void {
    if (this.#deps.signal.aborted) return;
    this.#deps.log.warn(message, { sessionId, error: errorMessage(error) });
  }
}

function isTerminal({ type }: AgentTurnEvent): boolean {
  return type === 'turn.completed' || type === 'turn.failed' || type === 'turn.cancelled';
}

function readPromptRequestId({ source, callerContext }: RunningTurn): RequestId | undefined {
  const id = source === 'mobile-remote' ? callerContext?.promptRequestId : undefined;
  return typeof id === 'string' || typeof id === 'number' ? id : undefined;
}

function isLastAnswerInterrupted(subChatId: string): boolean {
  const { messages } = readRecentMessages({ subChatId, limit: 1, contentOf: [] });
  return messages[0]?.metadata.taskStatus === 'interrupted';
}

/** Returns the conversation that other devices see of a task, which is its newest one. */
export function findLatestSubChatId(sessionId: string): string | undefined {
  return getDatabase()
    .select({ id: subChats.id })
    .from(subChats)
    .where(eq(subChats.chatId, sessionId))
    .orderBy(desc(subChats.createdAt), desc(sql`${subChats}.rowid`))
    .limit(1)
    .get()?.id;
}
