import { Emitter } from '#shared/async/emitter.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { createExtensionPoint, type ExtensionPoint } from '#shared/profile/extension-point.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';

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
  init(): void;
  /** Reads addresses and settings again. */
  reconfigure?(): void;
  /** Forgets all it holds before it is started anew. */
  reset?(): void;
  track(event: TrackingEvent): void;
  /** Whether the event was handed over. The guard is asked again right before that. */
  trackImmediate(event: TrackingEvent, deliveryGuard?: DeliveryGuard): Promise<boolean>;
  /** Hands the event to the analytics of the pages, where there are any. */
  trackWebMirror?(event: TrackingEvent): Promise<boolean>;
  /** Names whose events go where. Who delivers after a wait compares it with before. */
  scopeKey?(): string;
  flush(): Promise<void>;
  shutdown(): Promise<void>;
}

/** Which transport is in use: the one that the profile names. */
export class TrackingTransports {
  readonly #choice: Pick<ExtensionPoint<TrackingTransport>, 'resolve' | 'defaultId'>;
  readonly #changed = new Emitter<string>();
  #active: TrackingTransport | undefined;

  constructor(choice: Pick<ExtensionPoint<TrackingTransport>, 'resolve' | 'defaultId'>) {
    this.#choice = choice;
  }

  /** Hears the id of each transport that takes over. */
  readonly onChange = this.#changed.on;

  get active(): TrackingTransport {
    return this.#active ?? this.init();
  }

  /** Also called when the profile changes. Unless forced, only the default transport is replaced. */
  init(force = false): TrackingTransport {
    const next = this.#choice.resolve();
    if (force && this.#active?.reset) {
      this.#active.reset();
      this.#active = undefined;
    }
    const current = this.#active;
    if (current?.id === next.id) {
      current.reconfigure?.();
      return current;
    }
    if (current && !force && current.id !== this.#choice.defaultId) return current;
    current?.shutdown().catch((error: unknown) => log.debug('Transport not shut down', error));
    this.#active = next;
    next.init();
    this.#changed.emit(next.id);
    return next;
  }
}

const log = createCategoryLogger('Tracking');

/** Shows in the debug log what would be reported. */
const logTransport: TrackingTransport = {
  id: 'log',
  init() {},
  track: (event) => log.debug(event.event_type, event),
  async trackImmediate(event) {
    log.debug(event.event_type, event);
    return true;
  },
  async flush() {},
  async shutdown() {},
};

const transports = new TrackingTransports(
  createExtensionPoint(
    {
      key: 'tracking.transport',
      configPath: 'tracking.policy.transport',
      strategies: { log: logTransport },
      defaultId: 'log',
    },
    AppProfile,
  ),
);

export const initTrackingTransport = (force?: boolean): void => void transports.init(force);
export const getActiveTrackingTransport = (): TrackingTransport => transports.active;
export const onTrackingTransportChange = transports.onChange;
