import { randomUUID } from 'node:crypto';
import { createCategoryLogger } from './logger.ts';

/** Flat, with keys in lower snake case. The event types stand in `#shared/tracking-events/`. */
export interface TrackingEvent {
  event_type: string;
  session_id?: string;
  [property: string]: unknown;
}

/** Throws or answers false once the event no longer belongs to whoever is signed in. */
export type DeliveryGuard = () => boolean;

/** Takes events to a service that counts them. */
export interface TrackingTransport {
  readonly id: string;
  track(event: TrackingEvent): void;
  /** Whether the event was handed over. The guard is asked again right before that. */
  trackImmediate(event: TrackingEvent, deliveryGuard?: DeliveryGuard): Promise<boolean>;
  /** Hands the event to the analytics of the pages, where there are any. */
  trackWebMirror?(event: TrackingEvent): Promise<boolean>;
  flush(): Promise<void>;
  shutdown(): Promise<void>;
}

/** Through which everything in this process reports how it is used. */
export class TrackingService {
  readonly #transport: TrackingTransport;
  readonly #defaultSessionId = randomUUID();

  constructor({ transport }: { transport: TrackingTransport }) {
    this.#transport = transport;
  }

  /** One for each launch; events that name no session of their own carry it. */
  getDefaultSessionId(): string {
    return this.#defaultSessionId;
  }

  track(event: TrackingEvent, sessionId?: string): void {
    this.#transport.track(this.#stamp(event, sessionId));
  }

  async trackImmediate(
    event: TrackingEvent,
    sessionId?: string,
    deliveryGuard?: DeliveryGuard,
  ): Promise<boolean> {
    if (deliveryGuard?.() === false) return false;
    return this.#transport.trackImmediate(this.#stamp(event, sessionId), deliveryGuard);
  }

  async trackWebMirror(event: TrackingEvent): Promise<boolean> {
    return (await this.#transport.trackWebMirror?.(event)) ?? false;
  }

  async flush(): Promise<void> {
    await this.#transport.flush();
  }

  async shutdown(): Promise<void> {
    await this.#transport.shutdown();
    log.info('Tracking service shutdown');
  }

  #stamp(event: TrackingEvent, sessionId?: string): TrackingEvent {
    return { ...event, session_id: sessionId ?? event.session_id ?? this.#defaultSessionId };
  }
}

const log = createCategoryLogger('Tracking');

/** Shows in the debug log what would be reported. */
const logTransport: TrackingTransport = {
  id: 'log',
  track: (event) => log.debug(event.event_type, event),
  async trackImmediate(event) {
    log.debug(event.event_type, event);
    return true;
  },
  async flush() {},
  async shutdown() {},
};

export const trackingService = new TrackingService({ transport: logTransport });
