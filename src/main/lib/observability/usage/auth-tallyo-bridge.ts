import type { Dispose } from '#shared/async/disposable.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { SELECTIVE_MIGRATION_STATE_EVENT } from '#shared/tracking-events/selective-migration.ts';
import type { TrackingEvent } from '../tracking-transport.ts';
import {
  createModuleTallyoDelivery,
  createNodeMirrorTallyoDelivery,
  migrationDeliveryId,
  type TallyoDelivery,
} from './tallyo-deliveries.ts';

const MAX_PENDING = 500;
const maxAgeMs = 30 * 60_000;
const TALLYO_DURABLE_ACK_TIMEOUT_MS = 15_000;
/** Events that come often and say little one by one. */
const lowPriorityEvents: ReadonlySet<string> = new Set([
  'agent_context_budget_observed',
  'agent_tool_result_size_observed',
  'mcp_inventory_snapshot',
]);

interface Pending {
  delivery: TallyoDelivery;
  createdAt: number;
  canDeliver: () => boolean;
}

interface Deps {
  getOrgId: () => string | null | undefined;
  log: CategoryLogger;
  ackTimeoutMs?: number;
  now?: () => number;
}

/** Keeps deliveries until the pages' side of analytics has taken them. */
export class AuthTallyoBridge {
  readonly #deps: Deps;
  readonly #now: () => number;
  readonly #pending = new Map<string, Pending>();
  readonly #receipts = new Map<string, (isAcknowledged: boolean) => void>();
  #subscriber: ((delivery: TallyoDelivery) => void) | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#now = deps.now ?? Date.now;
  }

  /** Announces the deliveries that wait, and then each new one, to the subscriber. */
  subscribe(subscriber: (delivery: TallyoDelivery) => void): Dispose {
    this.#subscriber = subscriber;
    for (const { delivery } of this.#pending.values()) subscriber(delivery);
    return () => {
      if (this.#subscriber === subscriber) this.#subscriber = undefined;
    };
  }

  /** Returns whether the delivery still waits and still belongs to the signed-in user. Else it is dropped. */
  isDeliverable(id: string): boolean {
    const pending = this.#pending.get(id);
    if (!pending) return false;
    if (isAllowed(pending)) return true;
    this.acknowledge(id, false);
    return false;
  }

  /** Removes a delivery that has been recorded, or that can't be. */
  acknowledge(id: string, isRecorded: boolean): void {
    this.#pending.delete(id);
    this.#receipts.get(id)?.(isRecorded);
  }

  /** Returns whether the event was queued. Analytics must know it. */
  enqueueModuleEvent(event: TrackingEvent, canDeliver: () => boolean): boolean {
    const delivery = createModuleTallyoDelivery(event);
    if (!delivery || !canDeliver()) return false;
    return this.enqueueDelivery(delivery, canDeliver);
  }

  /** Returns whether the delivery waits. A full buffer loses its least important entry, which may be this one. */
  enqueueDelivery(delivery: TallyoDelivery, canDeliver: () => boolean, notify = true): boolean {
    this.#prune();
    const known = this.#pending.get(delivery.id);
    if (known) {
      if (notify) this.#subscriber?.(known.delivery);
      return true;
    }
    if (this.#pending.size >= MAX_PENDING) {
      if (lowPriorityEvents.has(delivery.event_type)) return false;
      const entries = [...this.#pending.values()];
      const oldest = entries.find((entry) => lowPriorityEvents.has(entry.delivery.event_type));
      this.acknowledge((oldest ?? entries[0]!).delivery.id, false);
      this.#deps.log.warn('Auth Tallyo buffer capacity exceeded; oldest event dropped');
    }
    this.#pending.set(delivery.id, { delivery, createdAt: this.#now(), canDeliver });
    this.#subscriber?.(delivery);
    return true;
  }

  /** Returns whether somebody waits until the delivery is recorded. */
  isAwaited(id: string): boolean {
    return this.#receipts.has(id);
  }

  /** Resolves to whether a migration fact was recorded in time. */
  async enqueueDurable(event: TrackingEvent): Promise<boolean> {
    const { event_type: type, migration_event_id: eventId, delivery_attempt: attempt } = event;
    if (type !== SELECTIVE_MIGRATION_STATE_EVENT || typeof eventId !== 'string') return false;
    const id = migrationDeliveryId(eventId, attempt ?? 0);
    const delivery = createNodeMirrorTallyoDelivery(event, this.#deps.getOrgId());
    return this.enqueueAwaited({ ...delivery, id }, () => true);
  }

  /** Resolves to whether the delivery was recorded in time. One that is awaited already counts as failed. */
  async enqueueAwaited(delivery: TallyoDelivery, canDeliver: () => boolean): Promise<boolean> {
    const { id } = delivery;
    if (this.#receipts.has(id)) return false;
    const timeoutMs = this.#deps.ackTimeoutMs ?? TALLYO_DURABLE_ACK_TIMEOUT_MS;
    const timer = setTimeout(() => this.acknowledge(id, false), timeoutMs);
    try {
      return await new Promise<boolean>((resolve) => {
        this.#receipts.set(id, resolve);
        if (!this.enqueueDelivery(delivery, canDeliver)) resolve(false);
      });
    } catch {
      return false;
    } finally {
      clearTimeout(timer);
      this.#receipts.delete(id);
    }
  }

  #prune(): void {
    const oldest = this.#now() - maxAgeMs;
    for (const [id, pending] of this.#pending) {
      if (pending.createdAt < oldest || !isAllowed(pending)) this.acknowledge(id, false);
    }
  }
}

function isAllowed({ canDeliver }: Pending): boolean {
  try {
    return canDeliver();
  } catch {
    return false;
  }
}
