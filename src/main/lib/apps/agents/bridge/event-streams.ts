import { randomUUID } from 'node:crypto';
import type { AgentResponseEvent } from '#shared/apps/agents/response-events.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';

/** A batch must fit into one frame to the worker, so later events wait in the database. */
const maxUnreadLength = 2 * 1024 * 1024;
const maxStreams = 32;

export interface EventBatch {
  readonly events: readonly AgentResponseEvent[];
  /** True if no more events will follow. */
  readonly done: boolean;
}

interface Stream {
  readonly sessionId: string;
  readonly controller: AbortController;
  unread: AgentResponseEvent[];
  unreadLength: number;
  /** Set once the source has ended. */
  end?: { readonly error?: unknown };
  /** Wakes whichever side waits: the reader for an event, or the source for room. */
  wake: () => void;
}

/**
 * The events that one worker reads. Each answer holds everything since the last one, so that replaying a long response
 * takes few calls.
 */
export class EventStreams {
  readonly #streams = new Map<string, Stream>();

  open(
    sessionId: string,
    read: (signal: AbortSignal) => AsyncIterable<AgentResponseEvent>,
  ): { readonly streamId: string } {
    if (this.#streams.size >= maxStreams) {
      const message = `No more than ${maxStreams} responses can be followed at a time`;
      throw new AgentCapabilityError('CAPABILITY_UNAVAILABLE', message);
    }
    const streamId = randomUUID();
    const controller = new AbortController();
    const stream: Stream = { sessionId, controller, unread: [], unreadLength: 0, wake: () => {} };
    // A request that is refused here must not take a place.
    const source = read(controller.signal);
    this.#streams.set(streamId, stream);
    void fill(stream, source);
    return { streamId };
  }

  /** Returns the session whose response is read. */
  sessionOf(streamId: string): string {
    return this.#require(streamId).sessionId;
  }

  /** Returns the next events, or none if the signal fires before there are any. */
  async next(streamId: string, signal: AbortSignal): Promise<EventBatch> {
    const stream = this.#require(streamId);
    if (stream.unread.length === 0 && !stream.end) await untilWoken(stream, signal);
    // Whatever is already stored follows within this step.
    if (!stream.end) await new Promise(setImmediate);
    const { unread: events, end } = stream;
    stream.unread = [];
    stream.unreadLength = 0;
    stream.wake();
    const hasFailed = end !== undefined && 'error' in end;
    // What came before the failure is delivered first.
    if (!end || (hasFailed && events.length > 0)) return { events, done: false };
    this.close(streamId);
    if (hasFailed) throw end.error;
    return { events, done: true };
  }

  close(streamId: string): void {
    this.#streams.get(streamId)?.controller.abort();
    this.#streams.delete(streamId);
  }

  dispose(): void {
    for (const streamId of this.#streams.keys()) this.close(streamId);
  }

  #require(streamId: string): Stream {
    const stream = this.#streams.get(streamId);
    if (stream) return stream;
    const message = 'Agent Response stream is no longer active';
    throw new AgentCapabilityError('CAPABILITY_REVOKED', message, { param: 'streamId' });
  }
}

async function fill(stream: Stream, source: AsyncIterable<AgentResponseEvent>): Promise<void> {
  const { signal } = stream.controller;
  try {
    for await (const event of source) {
      if (stream.unreadLength >= maxUnreadLength) await untilWoken(stream, signal);
      if (signal.aborted) break;
      stream.unread.push(event);
      stream.unreadLength += JSON.stringify(event).length;
      stream.wake();
    }
    stream.end = {};
  } catch (error) {
    stream.end = { error };
  }
  stream.wake();
}

async function untilWoken(stream: Stream, signal: AbortSignal): Promise<void> {
  if (signal.aborted) return;
  await new Promise<void>((resolve) => {
    stream.wake = resolve;
    signal.addEventListener('abort', () => resolve(), { once: true });
  });
}
