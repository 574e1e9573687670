import { CHANNEL, getApplicationVersion } from '#main/lib/config/release.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { PRODUCT } from '#shared/profile/product-identity.ts';
import { CRON_FACT_EVENT_TYPES } from '#shared/tracking-events/cron.ts';
import { getMachineId } from '../machine-id.ts';
import type { DeliveryGuard, TrackingEvent, TrackingTransport } from '../tracking-transport.ts';
import { getTrackingUserAttributes } from '../tracking-user.ts';
import { AuthTallyoBridge } from './auth-tallyo-bridge.ts';
import type { Report, ReportPipe } from './report-pipe.ts';
import { resolveTallyoRoute } from './tallyo-codes.ts';
import {
  createNodeMirrorTallyoDelivery,
  createTallyoCommonParams,
  projectResourceUsageWebMirror,
  type TallyoDelivery,
} from './tallyo-deliveries.ts';
import {
  type AnalyticsCredentials,
  type AnalyticsSdk,
  TallyoServerTracking,
} from './tallyo-server.ts';

export const TALLYO_TRANSPORT_ID = 'tallyo';

interface TallyoDeps {
  pipe: Pick<ReportPipe, 'add' | 'send' | 'flush'>;
  getOrgId: () => string | null | undefined;
  /** Returns the key of the identity that is active, if one is. */
  getIdentityKey: () => string | undefined;
  getCredentials: () => AnalyticsCredentials;
  /** Returns where native crashes are reported. */
  getCrashEndpoint: () => string;
  log: CategoryLogger;
}

/** Hands each event to the side of analytics that counts it. Both sides end in the same collector. */
export class TallyoTransport implements TrackingTransport {
  readonly id = TALLYO_TRANSPORT_ID;
  readonly #deps: TallyoDeps;
  readonly #bridge: AuthTallyoBridge;
  readonly #server: TallyoServerTracking;
  #unsubscribe: Dispose | undefined;

  constructor(deps: TallyoDeps) {
    const { pipe, getOrgId, getCredentials, log } = deps;
    this.#deps = deps;
    this.#bridge = new AuthTallyoBridge({ getOrgId, log });
    this.#server = new TallyoServerTracking({
      loadSdk: () => createCollectorSdk(pipe),
      getCredentials,
      getOrgId,
      collectEnrichment: async () => ({
        device_id: getMachineId(),
        organization_id: getOrgId() ?? '',
        ...pickIds(getTrackingUserAttributes()),
      }),
      log,
    });
  }

  init(): void {
    this.#unsubscribe = this.#bridge.subscribe((delivery) => void this.#recordDelivery(delivery));
    void this.#server.runInitTallyoServerTracking();
  }

  track(event: TrackingEvent): void {
    this.#dispatch(event, false).catch((error: unknown) => {
      this.#deps.log.debug('Failed to record an event', { error: errorMessage(error) });
    });
  }

  trackImmediate(event: TrackingEvent, deliveryGuard?: DeliveryGuard): Promise<boolean> {
    return this.#dispatch(event, true, deliveryGuard);
  }

  /** Resolves to whether the event was recorded. Only migration facts wait for that. */
  async trackWebMirror(event: TrackingEvent): Promise<boolean> {
    return this.#bridge.enqueueDurable(event);
  }

  scopeKey(): string {
    return TALLYO_TRANSPORT_ID;
  }

  nativeCrashTrackingConfig(): Readonly<Record<string, unknown>> {
    const { getCrashEndpoint, getCredentials } = this.#deps;
    return createTallyoNativeCrashTrackingConfig(getCrashEndpoint(), getCredentials());
  }

  flush(): Promise<void> {
    return this.#deps.pipe.flush();
  }

  async shutdown(): Promise<void> {
    this.#server.stop();
    this.#unsubscribe?.();
    await this.flush();
  }

  async #dispatch(
    event: TrackingEvent,
    isImmediate: boolean,
    guard?: DeliveryGuard,
  ): Promise<boolean> {
    const canDeliver = (): boolean =>
      guard?.() !== false && isCronDeliveryCurrent(event, this.#deps);
    const mirror = projectResourceUsageWebMirror(event);
    if (mirror) void this.#enqueue(mirror, canDeliver);
    if (typeof event.module === 'string' && this.#bridge.enqueueModuleEvent(event, canDeliver)) {
      return true;
    }
    const route = resolveTallyoRoute(event);
    if (route === 'ui' || route === 'registered-web') {
      // Facts about scheduled tasks are stored until they have arrived.
      const isStored = isImmediate && CRON_FACT_EVENT_TYPES.has(event.event_type);
      return this.#enqueue(event, canDeliver, isStored);
    }
    // Where both sides count an event, one record is enough, since the same collector receives them.
    return this.#server.deliver(event, isImmediate, canDeliver);
  }

  #enqueue(
    event: TrackingEvent,
    canDeliver: () => boolean,
    isAwaited = false,
  ): boolean | Promise<boolean> {
    if (!canDeliver()) return false;
    const delivery = createNodeMirrorTallyoDelivery(event, this.#deps.getOrgId());
    if (isAwaited) return this.#bridge.enqueueAwaited(delivery, canDeliver);
    return this.#bridge.enqueueDelivery(delivery, canDeliver);
  }

  async #recordDelivery(delivery: TallyoDelivery): Promise<void> {
    const { id, event_type, code, params, identity } = delivery;
    if (!this.#bridge.isDeliverable(id)) return;
    const report: Report = {
      stream: 'usage',
      name: event_type,
      timeMs: Number(params.timestamp),
      attributes: { code, ...params, ...identity, delivery_id: id },
    };
    const isRecorded = this.#bridge.isAwaited(id)
      ? (await this.#deps.pipe.send([report])) === 'ok'
      : this.#deps.pipe.add(report);
    this.#bridge.acknowledge(id, isRecorded);
  }
}

/** Returns what the crash reporter adds to a report. */
export function createTallyoNativeCrashTrackingConfig(
  endpoint: string,
  { appId, apiSecret }: AnalyticsCredentials,
): Readonly<Record<string, unknown>> {
  return {
    endpoint,
    app_id: appId,
    ...(apiSecret && { api_secret: apiSecret }),
    common: {
      ...createTallyoCommonParams(),
      device_id: getMachineId(),
      product: PRODUCT,
      app_version: getApplicationVersion(),
      channel: CHANNEL,
      os: process.platform,
      arch: process.arch,
    },
  };
}

/** Returns whether a fact about a scheduled task still belongs to the identity and transport of its time. */
export function isCronDeliveryCurrent(
  event: TrackingEvent,
  { getIdentityKey, getOrgId }: Pick<TallyoDeps, 'getIdentityKey' | 'getOrgId'>,
): boolean {
  if (!CRON_FACT_EVENT_TYPES.has(event.event_type)) return true;
  const { tracking_identity_key: identityKey, tracking_scope: scope, user_id, org_id } = event;
  if (typeof identityKey === 'string' && getIdentityKey() !== identityKey) return false;
  if (typeof scope !== 'string') return true;
  const isSameUser = user_id === getTrackingUserAttributes().user_id;
  return scope === TALLYO_TRANSPORT_ID && isSameUser && org_id === (getOrgId() ?? '');
}

/** Returns a client that records events with the collector. */
function createCollectorSdk(pipe: TallyoDeps['pipe']): AnalyticsSdk {
  let appId = '';
  return {
    version: createTallyoCommonParams().sdk_version!,
    init(credentials) {
      appId = credentials.appId;
    },
    async record({ code, id }, { event_type, timestamp, ...params }, isImmediate) {
      const report: Report = {
        stream: 'usage',
        name: String(event_type),
        timeMs: typeof timestamp === 'number' ? timestamp : Date.now(),
        attributes: { code, analytics_event_id: id, app_id: appId, ...params },
      };
      if (!isImmediate) return pipe.add(report);
      const outcome = await pipe.send([report]);
      // The caller does not send the event again.
      return outcome === 'ok' || (outcome === 'retry' && pipe.add(report));
    },
  };
}

/** Names and e-mail addresses are not needed to count events. */
function pickIds({ user_id, account_uid }: Record<string, string>): Record<string, string> {
  return user_id === undefined ? {} : { user_id, account_uid: account_uid ?? user_id };
}
