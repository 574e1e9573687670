import type { StreamRetry, StreamStartUserMessage } from '#shared/chat-session/window-events.ts';
import type { TaskStatus } from '#shared/messages/message.ts';
import type { SessionEvent } from '#shared/messages/session-events.ts';
import type { ChatWindowBroadcast } from './window-broadcast.ts';

/** More often than that no screen shows anything new. */
const sendInterval = 8;

interface Deps {
  turn: { chatId: string; subChatId: string; turnId: string; assistantMessageId: string };
  windows: Pick<ChatWindowBroadcast, 'broadcastToAllWindows'>;
}

/**
 * What the windows see of one turn. An event that comes after a pause is sent at once; in a dense stream,
 * what follows within a few milliseconds travels together, so that pages keep up with any model.
 */
export class TurnStream {
  readonly #deps: Deps;
  readonly #waiting: SessionEvent[] = [];
  #timer: NodeJS.Timeout | undefined;
  #sequence = 0;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  broadcastStreamSegmentStart(userMessages: StreamStartUserMessage[]): void {
    const { turn, windows } = this.#deps;
    windows.broadcastToAllWindows('chat:stream-segment-start', { ...turn, userMessages });
  }

  broadcastStreamRetry(retry: Omit<StreamRetry, 'chatId' | 'subChatId' | 'turnId'>): void {
    const { chatId, subChatId, turnId } = this.#deps.turn;
    const notice = { chatId, subChatId, turnId, ...retry };
    this.#deps.windows.broadcastToAllWindows('chat:stream-retry', notice);
  }

  push(event: SessionEvent): void {
    const last = this.#waiting.at(-1);
    const joined = last && joinDeltas(last, event);
    if (joined) this.#waiting[this.#waiting.length - 1] = joined;
    else this.#waiting.push(event);
    if (this.#timer) return;
    this.flush();
    this.#pause();
  }

  /** Sends what waits; the answer is the number of the last chunk. */
  flush(): number {
    const { turn, windows } = this.#deps;
    const { chatId, subChatId, turnId } = turn;
    for (let chunk = this.#waiting[0]; chunk; chunk = this.#waiting[0]) {
      const sequence = this.#sequence + 1;
      windows.broadcastToAllWindows('chat:stream-chunk', {
        chatId,
        subChatId,
        turnId,
        sequence,
        chunk,
      });
      this.#sequence = sequence;
      this.#waiting.shift();
    }
    return this.#sequence;
  }

  broadcastStreamComplete(end: { taskStatus: TaskStatus; eventId: string }): void {
    clearTimeout(this.#timer);
    this.flush();
    const { turn, windows } = this.#deps;
    windows.broadcastToAllWindows('chat:stream-complete', { ...turn, ...end });
  }

  #pause(): void {
    this.#timer = setTimeout(() => {
      this.#timer = undefined;
      if (this.#waiting.length === 0) return;
      try {
        this.flush();
        this.#pause();
      } catch {
        // The identity is paused. What waits goes with the next event, which comes when it is back.
      }
    }, sendInterval);
  }
}

/** Two pieces of one text, one input or one thought as one; undefined when they are something else. */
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
