import type { TaskClock, TelemetryEvent } from './types.ts';

const maxEvents = 64;
const maxBytes = 262_144;
const eventsPerStep = 8;
/** What makes room for new events, in this order. */
const removable = ['asr.stage_finished', 'asr.task_finished'] as const;

interface Entry {
  readonly event: TelemetryEvent;
  readonly size: number;
}

/** Passes telemetry events on without delaying the task, and tells how many it had to drop. */
export class AsrTelemetryQueue {
  readonly #clock: Pick<TaskClock, 'defer'>;
  readonly #callback: ((event: TelemetryEvent) => unknown) | undefined;
  readonly #entries: Entry[] = [];
  #size = 0;
  #dropped = 0;
  #isScheduled = false;

  constructor(clock: Pick<TaskClock, 'defer'>, callback?: (event: TelemetryEvent) => unknown) {
    this.#clock = clock;
    this.#callback = callback;
  }

  push(event: TelemetryEvent): void {
    if (!this.#callback) return;
    const text = JSON.stringify(event);
    const size = new TextEncoder().encode(text).length;
    while (this.#entries.length >= maxEvents || this.#size + size > maxBytes) {
      this.#dropped += 1;
      if (!this.#removeOldest()) return;
    }
    this.#entries.push({ event: deepFreeze(JSON.parse(text) as TelemetryEvent), size });
    this.#size += size;
    this.#schedule();
  }

  #removeOldest(): boolean {
    for (const kind of removable) {
      const index = this.#entries.findIndex(({ event }) => event.event === kind);
      if (index === -1) continue;
      const [removed] = this.#entries.splice(index, 1);
      this.#size -= removed!.size;
      return true;
    }
    return false;
  }

  #schedule(): void {
    if (this.#isScheduled) return;
    this.#isScheduled = true;
    this.#clock.defer(() => this.#flush());
  }

  #flush(): void {
    for (let count = 0; count < eventsPerStep; count += 1) {
      const entry = this.#entries.shift();
      if (!entry) break;
      this.#size -= entry.size;
      this.#deliver(entry.event);
    }
    this.#isScheduled = false;
    if (this.#entries.length > 0) this.#schedule();
  }

  #deliver(event: TelemetryEvent): void {
    const droppedBeforeThis = event.droppedBeforeThis + this.#dropped;
    const delivered = this.#dropped > 0 ? Object.freeze({ ...event, droppedBeforeThis }) : event;
    this.#dropped = 0;
    const noteFailure = (): void => void (this.#dropped += droppedBeforeThis + 1);
    try {
      Promise.resolve(this.#callback?.(delivered)).catch(noteFailure);
    } catch {
      noteFailure();
    }
  }
}

function deepFreeze<Value>(value: Value): Value {
  if (typeof value === 'object' && value !== null) Object.values(value).forEach(deepFreeze);
  return Object.freeze(value);
}
