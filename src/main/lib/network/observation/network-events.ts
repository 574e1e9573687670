import type { CategoryLogger } from '#shared/logger.ts';
import { RingBuffer } from './ring-buffer.ts';

export type NetworkEvent = { event_type: string } & Readonly<Record<string, unknown>>;

/** Forwards the runtime's events to telemetry and keeps the latest ones for diagnostics. */
export class NetworkEvents {
  readonly #sink: (event: NetworkEvent) => void;
  readonly #log: CategoryLogger;
  readonly #recent = new RingBuffer<NetworkEvent & { at: number }>(200);

  constructor(options: { sink: (event: NetworkEvent) => void; log: CategoryLogger }) {
    this.#sink = options.sink;
    this.#log = options.log;
  }

  readonly report = (type: string, fields: Readonly<Record<string, unknown>> = {}): void => {
    const event = { ...fields, event_type: type };
    this.#recent.push({ ...event, at: Date.now() });
    try {
      this.#sink(event);
    } catch (error) {
      // A telemetry failure must not fail the request.
      this.#log.warn('[network-runtime] Failed to deliver a telemetry event', error);
    }
  };

  values(count?: number): NetworkEvent[] {
    return this.#recent.values(count);
  }
}
