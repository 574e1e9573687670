import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { createExtensionPoint, type ExtensionPoint } from '#shared/profile/extension-point.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';

/** A flat record with keys in lower snake case. The event types are in `#shared/tracking-events/`. */
export interface TrackingEvent {
  event_type: string;
  session_id?: string;
  [property: string]: unknown;
}

/** Returns false or throws once the event no longer belongs to the signed-in user. */
export type DeliveryGuard = () => boolean;

/** Delivers events to an analytics service. */
export interface TrackingTransport {
  readonly id: string;
  init(): void;
  /** Reloads endpoints and settings. */
  reconfigure?(): void;
  /** Drops all state before a forced restart. */
  reset?(): void;
  track(event: TrackingEvent): void;
  /** Delivers at once and returns whether it did. The guard is checked again just before sending. */
  trackImmediate(event: TrackingEvent, deliveryGuard?: DeliveryGuard): Promise<boolean>;
  /** Passes the event to the pages' analytics, if there are any. */
  trackWebMirror?(event: TrackingEvent): Promise<boolean>;
  /** Identifies the account and endpoint. Callers compare it before and after a wait. */
  scopeKey?(): string;
  /** Returns the settings that the crash reporter uses while this transport is active. */
  nativeCrashTrackingConfig?(): Readonly<Record<string, unknown>> | undefined;
  flush(): Promise<void>;
  shutdown(): Promise<void>;
}

/** Selects the active transport from the profile. */
export class TrackingTransports {
  readonly #choice: Pick<ExtensionPoint<TrackingTransport>, 'resolve' | 'defaultId'>;
  readonly #changed = new Emitter<string>();
  #active: TrackingTransport | undefined;

  constructor(choice: Pick<ExtensionPoint<TrackingTransport>, 'resolve' | 'defaultId'>) {
    this.#choice = choice;
  }

  /** Fires with the id of each newly active transport. */
  readonly onChange = this.#changed.on;

  get active(): TrackingTransport {
    return this.#active ?? this.init();
  }

  /** Activates the configured transport. Unless forced, it replaces only the default one. */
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
    current
      ?.shutdown()
      .catch((error: unknown) => log.debug('Failed to shut down a transport', error));
    this.#active = next;
    next.init();
    this.#changed.emit(next.id);
    return next;
  }
}

const log = createCategoryLogger('Tracking');

/** This transport writes events to the debug log and sends nothing. */
const logTransport: TrackingTransport = {
  id: 'log',
  init() {},
  track: (event) => log.debug(event.event_type, event),
  async trackImmediate(event) {
    log.debug(event.event_type, event);
    return true;
  },
  trackWebMirror: async () => true,
  async flush() {},
  async shutdown() {},
};

/** The transports that send events. There are none until somebody has named an address for them. */
let senders: ExtensionPoint<TrackingTransport> | undefined;

const transports = new TrackingTransports({
  resolve: () => senders?.resolve() ?? logTransport,
  get defaultId() {
    return senders?.defaultId ?? logTransport.id;
  },
});

/** Lets the profile choose one of the given transports, until disposed. */
export function installTrackingTransports(
  strategies: Readonly<Record<string, TrackingTransport>>,
  defaultId: string,
): Dispose {
  const installed = createExtensionPoint(
    {
      key: 'tracking.transport',
      configPath: 'tracking.policy.transport',
      strategies,
      defaultId,
    },
    AppProfile,
  );
  senders = installed;
  transports.init(true);
  return () => {
    if (senders !== installed) return;
    senders = undefined;
    transports.init(true);
  };
}

export const initTrackingTransport = (force?: boolean): void => void transports.init(force);
export const getActiveTrackingTransport = (): TrackingTransport => transports.active;
export const onTrackingTransportChange = transports.onChange;
