import { randomUUID } from 'node:crypto';
import type { AsyncDispose } from '#shared/async/disposable.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import {
  type DeliveryGuard,
  getActiveTrackingTransport,
  initTrackingTransport,
  type TrackingEvent,
  type TrackingTransport,
} from './tracking-transport.ts';

const log = createCategoryLogger('Tracking');

/** Through which everything in this process reports how it is used. */
export class TrackingService {
  readonly #transport: () => TrackingTransport;
  readonly #defaultSessionId = randomUUID();

  constructor({ transport }: { transport: () => TrackingTransport }) {
    this.#transport = transport;
  }

  /** One for each launch; events that name no session of their own carry it. */
  getDefaultSessionId(): string {
    return this.#defaultSessionId;
  }

  track(event: TrackingEvent, sessionId?: string): void {
    this.#transport().track(this.#stamp(event, sessionId));
  }

  async trackImmediate(
    event: TrackingEvent,
    sessionId?: string,
    deliveryGuard?: DeliveryGuard,
  ): Promise<boolean> {
    if (deliveryGuard?.() === false) return false;
    return this.#transport().trackImmediate(this.#stamp(event, sessionId), deliveryGuard);
  }

  async trackWebMirror(event: TrackingEvent): Promise<boolean> {
    return (await this.#transport().trackWebMirror?.(event)) ?? false;
  }

  async flush(): Promise<void> {
    await this.#transport().flush();
  }

  async shutdown(): Promise<void> {
    await this.#transport().shutdown();
    log.info('Tracking service shutdown');
  }

  #stamp(event: TrackingEvent, sessionId?: string): TrackingEvent {
    return { ...event, session_id: sessionId ?? event.session_id ?? this.#defaultSessionId };
  }
}

export const trackingService = new TrackingService({ transport: getActiveTrackingTransport });

/** Goes over to another transport when the profile names one. */
export function startTracking(): AsyncDispose {
  initTrackingTransport();
  const stop = AppProfile.onRuntimeChange(() => initTrackingTransport());
  return async () => {
    stop();
    await trackingService.shutdown();
  };
}
