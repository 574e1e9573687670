import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { DeliveryGuard, TrackingEvent, TrackingTransport } from '../tracking-transport.ts';
import { buildUserOperationData } from './audit-records.ts';
import type { AuditEvent, AuditSender } from './audit-sender.ts';

const flushIntervalMs = 10_000;

interface Deps {
  resolveEndpoint: () => string | undefined;
  /** Returns a sender to the endpoint. */
  createSender: (endpoint: string) => AuditSender;
  /** Returns who acts, with which program and on which computer. */
  buildCommonDimensions: () => Readonly<Record<string, string>>;
  log: CategoryLogger;
}

/** Sends every event to the organisation's audit service instead of analytics. */
export class HttpAuditTransport implements TrackingTransport {
  readonly id = 'httpAudit';
  readonly #deps: Deps;
  #target: { endpoint: string | undefined; sender?: AuditSender } | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Connects to the configured endpoint. Events that wait for another one are discarded. */
  init(): void {
    const { resolveEndpoint, createSender, buildCommonDimensions, log } = this.#deps;
    buildCommonDimensions();
    const endpoint = resolveEndpoint();
    const previous = this.#target;
    if (previous && previous.endpoint === endpoint) return;
    const discarded = previous?.sender?.discard() ?? 0;
    previous?.sender?.stop();
    const sender = endpoint === undefined ? undefined : createSender(endpoint);
    this.#target = { endpoint, sender };
    if (endpoint === undefined) {
      log.warn(
        'httpAudit strategy enabled but neither tracking.sources.reportBaseUrl nor premium login origin is available; events will be dropped',
      );
      return;
    }
    sender?.start(flushIntervalMs);
    log.info(`httpAudit tracking transport ${previous ? 'reconfigured' : 'initialized'}`, {
      endpoint,
      ...(previous?.endpoint && { previousEndpoint: previous.endpoint }),
      ...(discarded > 0 && { discarded }),
    });
  }

  reconfigure(): void {
    this.init();
  }

  track(event: TrackingEvent): void {
    this.#target?.sender?.add(this.#toAuditEvent(event));
  }

  async trackImmediate(event: TrackingEvent, guard?: DeliveryGuard): Promise<boolean> {
    const check = guard && ((): void => assertDeliverable(guard));
    const sender = this.#target?.sender;
    return (await sender?.sendBatchWithRetry([this.#toAuditEvent(event)], check)) ?? false;
  }

  async flush(): Promise<void> {
    await this.#target?.sender?.flush();
  }

  async shutdown(): Promise<void> {
    const sender = this.#target?.sender;
    this.#target = undefined;
    await sender?.close();
  }

  #toAuditEvent(event: TrackingEvent): AuditEvent {
    const { event_type, timestamp, session_id, data, ...fields } = event;
    const operation = buildUserOperationData(
      isRecord(data) ? data : fields,
      isRecord(data) ? { session_id, ...fields } : { session_id },
      { common: this.#deps.buildCommonDimensions(), log: this.#deps.log },
    );
    const timeMs = typeof timestamp === 'number' ? timestamp : Date.now();
    return { name: event_type, timeMs, data: { ...operation } };
  }
}

function assertDeliverable(guard: DeliveryGuard): void {
  if (!guard()) throw new Error('The event no longer belongs to the signed-in user');
}
