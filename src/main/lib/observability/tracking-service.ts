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

export interface ModuleEvent {
  module: string;
  event_type: string;
  properties?: Readonly<Record<string, unknown>>;
}

const log = createCategoryLogger('Tracking');

/** Records the usage events of the main process. */
export class TrackingService {
  readonly #transport: () => TrackingTransport;
  readonly #defaultSessionId = randomUUID();

  constructor({ transport }: { transport: () => TrackingTransport }) {
    this.#transport = transport;
  }

  /** Returns this launch's session id, which events get when they name none. */
  getDefaultSessionId(): string {
    return this.#defaultSessionId;
  }

  track(event: TrackingEvent, sessionId?: string): void {
    this.#transport().track(this.#stamp(event, sessionId));
  }

  /** Flattens a module's event and tracks it, unless `canDeliver` returns false. */
  trackEvent(
    { module, event_type, properties }: ModuleEvent,
    { canDeliver }: { canDeliver?: DeliveryGuard } = {},
  ): void {
    if (canDeliver?.() === false) return;
    this.track({ ...properties, module, event_type });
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

/** Starts the configured transport and switches to another when the profile changes. */
export function startTracking(): AsyncDispose {
  initTrackingTransport();
  const stop = AppProfile.onRuntimeChange(() => initTrackingTransport());
  return async () => {
    stop();
    await trackingService.shutdown();
  };
}
