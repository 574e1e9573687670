import { type BoundLogger, shortId } from '#shared/bound-logger.ts';
import type { StreamRetry, StreamStartUserMessage } from '#shared/chat-session/window-events.ts';
import type { TaskStatus } from '#shared/messages/message.ts';
import type { SessionEvent } from '#shared/messages/session-events.ts';
import type { AgentLoopDebugObserver } from '../debug-recorder/observer.ts';
import type { StreamErrorPrechecks } from './stream-error-prechecks.ts';
import type { ChatWindowBroadcast } from './window-broadcast.ts';

/** No display refreshes faster than this. */
const sendIntervalMs = 8;

interface Deps {
  turn: { chatId: string; subChatId: string; turnId: string; assistantMessageId: string };
  windows: Pick<ChatWindowBroadcast, 'broadcastToAllWindows'>;
  prechecks: StreamErrorPrechecks;
  debug?: Pick<AgentLoopDebugObserver, 'observeIpcEvent'>;
  log?: BoundLogger;
}

/**
 * Streams one turn to the windows. An event after a pause is sent at once. Events that follow within a few
 * milliseconds are batched, so that pages keep up with fast models.
 */
export class TurnStream {
  readonly #deps: Deps;
  readonly #pending: SessionEvent[] = [];
  #timer: NodeJS.Timeout | undefined;
  #sequence = 0;

  constructor(deps: Deps) {
    this.#deps = deps;
    deps.prechecks.register(deps.turn.subChatId, deps.turn.turnId);
  }

  broadcastStreamSegmentStart(userMessages: StreamStartUserMessage[]): void {
    if (!this.#isCurrent) return;
    const { turn, windows, log } = this.#deps;
    log?.debug('Broadcasting stream segment start', {
      assistantMessage: shortId(turn.assistantMessageId),
      userMessageCount: userMessages.length,
    });
    const start = { ...turn, userMessages };
    const delivered = windows.broadcastToAllWindows('chat:stream-segment-start', start);
    this.#deps.debug?.observeIpcEvent(turn.subChatId, 'stream-segment-start', delivered);
  }

  broadcastStreamRetry(retry: Omit<StreamRetry, 'chatId' | 'subChatId' | 'turnId'>): void {
    if (!this.#isCurrent) return;
    const { chatId, subChatId, turnId } = this.#deps.turn;
    this.#deps.log?.info('Broadcasting stream retry', retry);
    const notice = { chatId, subChatId, turnId, ...retry };
    try {
      const delivered = this.#deps.windows.broadcastToAllWindows('chat:stream-retry', notice);
      this.#deps.debug?.observeIpcEvent(subChatId, 'stream-retry', delivered);
    } catch {
      // The identity is paused. An error here would end the turn instead of retrying its request.
    }
  }

  push(event: SessionEvent): void {
    const { turn, prechecks } = this.#deps;
    if (!this.#isCurrent || prechecks.defer(turn.subChatId, event)) return;
    const last = this.#pending.at(-1);
    const joined = last && joinDeltas(last, event);
    if (joined) this.#pending[this.#pending.length - 1] = joined;
    else this.#pending.push(event);
    if (!this.#timer) this.#sendPending();
  }

  /** Sends the pending chunks and returns the sequence number of the last one. */
  flush(): number {
    const { turn, windows } = this.#deps;
    const { chatId, subChatId, turnId } = turn;
    for (let chunk = this.#pending[0]; chunk; chunk = this.#pending[0]) {
      const sequence = this.#sequence + 1;
      windows.broadcastToAllWindows('chat:stream-chunk', {
        chatId,
        subChatId,
        turnId,
        sequence,
        chunk,
      });
      this.#sequence = sequence;
      this.#pending.shift();
    }
    return this.#sequence;
  }

  /** Sends the deferred errors and then the completion, unless another turn has replaced this one. */
  async broadcastStreamComplete(end: {
    taskStatus: TaskStatus;
    eventId: string;
  }): Promise<{ delivered: boolean }> {
    const { turn, windows, prechecks } = this.#deps;
    const { chunks, isCurrent } = await prechecks.finish(turn.subChatId, turn.turnId);
    clearTimeout(this.#timer);
    if (!isCurrent) return { delivered: false };
    this.#pending.push(...chunks);
    this.flush();
    return {
      delivered: windows.broadcastToAllWindows('chat:stream-complete', { ...turn, ...end }),
    };
  }

  get #isCurrent(): boolean {
    const { turn, prechecks } = this.#deps;
    return prechecks.isCurrent(turn.subChatId, turn.turnId);
  }

  /** Sends the pending chunks now, and those that follow within the interval together. */
  #sendPending(): void {
    try {
      this.flush();
    } catch {
      // The identity is paused. The pending chunks are sent with the next event after it resumes.
      return;
    }
    this.#timer = setTimeout(() => {
      this.#timer = undefined;
      if (this.#pending.length > 0) this.#sendPending();
    }, sendIntervalMs);
  }
}

/** Merges two deltas of the same text, reasoning or tool input. Returns undefined for any other pair. */
function joinDeltas(first: SessionEvent, second: SessionEvent): SessionEvent | undefined {
  if (first.type === 'text-delta' && second.type === 'text-delta') {
    const isPlain = first.id === second.id && !first.contentBlock && !second.contentBlock;
    return isPlain ? { ...first, delta: first.delta + second.delta } : undefined;
  }
  if (first.type === 'reasoning-delta' && second.type === 'reasoning-delta') {
    if (first.toolCallId !== second.toolCallId) return undefined;
    return { ...first, delta: first.delta + second.delta };
  }
  if (first.type === 'tool-input-delta' && second.type === 'tool-input-delta') {
    if (first.toolCallId !== second.toolCallId) return undefined;
    return { ...first, inputTextDelta: first.inputTextDelta + second.inputTextDelta };
  }
  return undefined;
}
