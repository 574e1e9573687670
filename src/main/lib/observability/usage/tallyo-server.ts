import { getApplicationVersion } from '#main/lib/config/release.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { TrackingEvent } from '../tracking-transport.ts';
import { getTrackingUserAttributes } from '../tracking-user.ts';
import {
  flattenTallyoEventPayload,
  resolveTallyoEventCode,
  type TallyoCode,
} from './tallyo-codes.ts';
import { createTallyoCommonParams } from './tallyo-deliveries.ts';

/** Records events of the main process with the analytics service. */
export interface AnalyticsSdk {
  readonly version: string;
  init(credentials: AnalyticsCredentials): void | Promise<void>;
  /** Returns whether the event was accepted. An immediate event is sent before that is known. */
  record(
    code: TallyoCode,
    params: Readonly<Record<string, unknown>>,
    isImmediate: boolean,
  ): boolean | Promise<boolean>;
}

/** The secret is never packaged: whoever names the service names it too, if there is one. */
export interface AnalyticsCredentials {
  appId: string;
  apiSecret?: string;
}

type HealthOutcome =
  | 'success'
  | 'sdk_not_ready'
  | 'sdk_rejected'
  | 'transport_changed'
  | 'delivery_cancelled'
  | 'delivery_scope_changed'
  | 'identity_changed'
  | 'delivery_failed';

interface Deps {
  loadSdk: () => AnalyticsSdk | Promise<AnalyticsSdk>;
  getCredentials: () => AnalyticsCredentials;
  getOrgId: () => string | null | undefined;
  /** Returns what every event carries about the installation and the user. */
  collectEnrichment: (isCurrent: () => boolean) => Promise<Readonly<Record<string, unknown>>>;
  log: CategoryLogger;
}

/** Records events of the main process, and drops those whose user has left meanwhile. */
export class TallyoServerTracking {
  readonly #deps: Deps;
  #sdk: AnalyticsSdk | undefined;
  #starting: Promise<void> | undefined;
  #common: Readonly<Record<string, string>> = {};
  #generation = 0;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Prepares the service's client. Without it, events are dropped. */
  runInitTallyoServerTracking(): Promise<void> {
    this.#starting ??= this.#start().finally(() => (this.#starting = undefined));
    return this.#starting;
  }

  /** Drops the deliveries that have begun, since another transport takes over. */
  stop(): void {
    this.#generation += 1;
    this.#sdk = undefined;
  }

  /** Records the event without waiting for anything else. Returns whether it was accepted. */
  async recordNow(
    event: TrackingEvent,
    isImmediate: boolean,
    enrichment: Readonly<Record<string, unknown>>,
  ): Promise<boolean> {
    const { log } = this.#deps;
    if (!this.#sdk) {
      const what = isImmediate ? 'immediate event' : 'event';
      log.debug(`tallyo not ready, ${what} dropped`, { event_type: event.event_type });
      return this.#settle(event, 'sdk_not_ready');
    }
    const { event_type, ...payload } = event;
    const params = { ...this.#common, ...enrichment, ...flattenTallyoEventPayload(payload) };
    const code = resolveTallyoEventCode(event_type);
    const isAccepted = await this.#sdk.record(code, { event_type, ...params }, isImmediate);
    return this.#settle(event, isAccepted ? 'success' : 'sdk_rejected');
  }

  /** Records the event if it still belongs to the same user when everything is ready. Never rejects. */
  async deliver(
    event: TrackingEvent,
    isImmediate: boolean,
    canDeliver?: () => boolean,
  ): Promise<boolean> {
    const { getOrgId, collectEnrichment, log } = this.#deps;
    const generation = this.#generation;
    try {
      if (!this.#sdk) {
        await this.runInitTallyoServerTracking();
        if (generation !== this.#generation) return this.#settle(event, 'transport_changed');
      }
      if (canDeliver?.() === false) return this.#settle(event, 'delivery_cancelled');
      const userId = getTrackingUserAttributes().user_id;
      const orgId = getOrgId();
      const isSameIdentity = (): boolean =>
        getTrackingUserAttributes().user_id === userId && getOrgId() === orgId;
      const isCurrent = (): boolean =>
        generation === this.#generation && canDeliver?.() !== false && isSameIdentity();
      const enrichment = await collectEnrichment(isCurrent);
      if (isCurrent()) return await this.recordNow(event, isImmediate, enrichment);
      const reason = isSameIdentity() ? 'delivery_scope_changed' : 'identity_changed';
      log.debug('Tallyo Node event dropped after enrichment', {
        event_type: event.event_type,
        reason,
      });
      return this.#settle(event, reason);
    } catch (error) {
      log.warn('Tallyo Node fact delivery failed', { error: errorMessage(error) });
      return this.#settle(event, 'delivery_failed');
    }
  }

  async #start(): Promise<void> {
    const { loadSdk, getCredentials, log } = this.#deps;
    const generation = this.#generation;
    try {
      const sdk = await loadSdk();
      await sdk.init(getCredentials());
      if (generation !== this.#generation) return;
      this.#common = createTallyoCommonParams();
      this.#sdk = sdk;
      log.info('tallyo server track initialized', {
        appVersion: getApplicationVersion(),
        sdkVersion: sdk.version,
      });
    } catch (error) {
      this.#sdk = undefined;
      this.#common = {};
      log.warn('Failed to initialize tallyo server track (non-fatal)', {
        error: errorMessage(error),
      });
    }
  }

  #settle({ event_type }: TrackingEvent, outcome: HealthOutcome): boolean {
    this.#deps.log.debug('Tallyo delivery', { event_type, outcome });
    return outcome === 'success';
  }
}
