import { randomUUID } from 'node:crypto';
import {
  type ReplayableAgentEvent,
  terminalStatusOf,
} from '#shared/apps/agents/response-events.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { PreviewRunEvent, ReliableRunEvent, RunEventType } from './agent-run.ts';

/** Names a run, and ends the reading when the signal fires. */
interface RunReader {
  readonly ownerRunId: string;
  readonly signal?: AbortSignal;
}

/** Tests for the last event of a run. */
export function isTerminalRunEvent({ type }: Pick<ReliableRunEvent, 'type'>): boolean {
  // A response ends with its run, and its events have the same names.
  const published = type.replace('run.', 'response.') as ReplayableAgentEvent['type'];
  return terminalStatusOf(published) !== undefined;
}

/** Keeps the events of runs until they are acknowledged. */
export class ReliableOutbox {
  /** By source event id, oldest first. */
  readonly #events = new Map<string, ReliableRunEvent>();
  readonly #revisions = new Map<string, number>();
  readonly #changed = new Emitter<string>();

  append<Type extends RunEventType>(
    ownerRunId: string,
    type: Type,
    payload: ReliableRunEvent<Type>['payload'],
  ): ReliableRunEvent<Type> {
    const ownerRevision = (this.#revisions.get(ownerRunId) ?? 0) + 1;
    this.#revisions.set(ownerRunId, ownerRevision);
    const event = {
      delivery: 'reliable',
      ownerRunId,
      sourceEventId: randomUUID(),
      ownerRevision,
      occurredAt: new Date().toISOString(),
      type,
      payload: structuredClone(payload),
    } as unknown as ReliableRunEvent<Type>;
    this.#events.set(event.sourceEventId, event as ReliableRunEvent);
    this.#changed.emit(ownerRunId);
    return event;
  }

  /** Returns the events of a run that are not acknowledged, oldest first. It ends after the terminal event. */
  async *read({ ownerRunId, signal }: RunReader): AsyncGenerator<ReliableRunEvent, void> {
    let revision = 0;
    while (!signal?.aborted) {
      const next = [...this.#events.values()].find(
        (event) => event.ownerRunId === ownerRunId && event.ownerRevision > revision,
      );
      if (next) {
        revision = next.ownerRevision;
        yield next;
        if (isTerminalRunEvent(next)) return;
      } else {
        await nextChange(this.#changed, { ownerRunId, signal });
      }
    }
  }

  /** Removes an event that the reader has stored, and returns it. */
  acknowledge(sourceEventId: string): ReliableRunEvent | undefined {
    const event = this.#events.get(sourceEventId);
    this.#events.delete(sourceEventId);
    if (event && isTerminalRunEvent(event)) this.#revisions.delete(event.ownerRunId);
    return event;
  }
}

/** Hands each preview to one live reader. It keeps only the newest, so a slow reader misses some. */
export class PreviewEventFeed {
  readonly #maxEventsPerRun: number;
  readonly #queues = new Map<string, PreviewRunEvent[]>();
  readonly #changed = new Emitter<string>();

  constructor(maxEventsPerRun: number) {
    if (!Number.isSafeInteger(maxEventsPerRun) || maxEventsPerRun < 1) {
      throw new Error('maxEventsPerRun must be a positive safe integer');
    }
    this.#maxEventsPerRun = maxEventsPerRun;
  }

  publish(event: PreviewRunEvent): void {
    const { ownerRunId } = event;
    const queue = this.#queues.get(ownerRunId) ?? [];
    this.#queues.set(ownerRunId, queue);
    queue.push(structuredClone(event));
    if (queue.length > this.#maxEventsPerRun) queue.shift();
    this.#changed.emit(ownerRunId);
  }

  async *iterate({ ownerRunId, signal }: RunReader): AsyncGenerator<PreviewRunEvent, void> {
    while (!signal?.aborted) {
      const event = this.#queues.get(ownerRunId)?.shift();
      if (event) yield event;
      else await nextChange(this.#changed, { ownerRunId, signal });
    }
  }

  clear(ownerRunId: string): void {
    this.#queues.delete(ownerRunId);
    this.#changed.emit(ownerRunId);
  }
}

/** Resolves when the run has changed or the signal has fired. */
function nextChange(changed: Emitter<string>, { ownerRunId, signal }: RunReader): Promise<void> {
  return new Promise((resolve) => {
    const finish = (): void => {
      off();
      signal?.removeEventListener('abort', finish);
      resolve();
    };
    const off = changed.on((changedId) => {
      if (changedId === ownerRunId) finish();
    });
    signal?.addEventListener('abort', finish, { once: true });
  });
}
