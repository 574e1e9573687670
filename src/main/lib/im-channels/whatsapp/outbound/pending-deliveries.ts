import type { SendOptions, WhatsAppSocket } from '../library/whatsapp-library.ts';
import type { DeliveryWaiter } from './delivery-waiter.ts';

/** A sent message of which WhatsApp can still report a failure. */
export interface PendingDelivery {
  chatJid: string;
  /** Other addresses of the same conversation. */
  fallbackChatJids: readonly string[];
  content: Record<string, unknown>;
  opts: SendOptions;
  /** Returns the connection of the moment, if there is one. */
  getSocket: () => WhatsAppSocket | undefined;
  authDir: string;
  delivery: DeliveryWaiter;
  createdAt: number;
  /** How often the message was sent again after a repair. */
  repairAttempts: number;
}

export const PENDING_DELIVERY_TTL_MS = 5 * 60_000;
export const DELIVERY_REPAIR_PENDING_TTL_MS = 60_000;

/** The messages of all sessions whose delivery is not settled yet, by message id. */
export class PendingDeliveries {
  readonly #deliveries = new Map<string, PendingDelivery>();
  /** Until when a repair is pending, by message id. WhatsApp can refuse a message before `register` is called. */
  readonly #repairs = new Map<string, number>();

  get(messageId: string): PendingDelivery | undefined {
    return this.#deliveries.get(messageId);
  }

  registerPendingDelivery(
    messageId: string,
    pending: Omit<PendingDelivery, 'createdAt' | 'repairAttempts'> & { repairAttempts?: number },
  ): void {
    const now = Date.now();
    this.#dropExpiredRepairs(now);
    for (const [id, { createdAt }] of this.#deliveries) {
      if (now - createdAt > PENDING_DELIVERY_TTL_MS) this.#deliveries.delete(id);
    }
    if (this.#repairs.has(messageId)) pending.delivery.pauseDeliverySettle();
    else pending.delivery.scheduleDeliverySettle();
    this.#deliveries.set(messageId, { repairAttempts: 0, ...pending, createdAt: now });
    const forget = (): void => {
      if (this.#deliveries.get(messageId)?.delivery === pending.delivery) this.remove(messageId);
    };
    pending.delivery.settled.then(forget, forget);
  }

  markDeliveryRepairPending(messageId: string): void {
    const now = Date.now();
    this.#dropExpiredRepairs(now);
    this.#repairs.set(messageId, now + DELIVERY_REPAIR_PENDING_TTL_MS);
    this.#deliveries.get(messageId)?.delivery.pauseDeliverySettle();
  }

  /** Settles the delivery of a message that has reached a device of the recipient. */
  confirm(messageId: string): void {
    this.#deliveries.get(messageId)?.delivery.confirm();
  }

  failDeliveryRepair(messageId: string, error: Error): void {
    this.#repairs.delete(messageId);
    this.#deliveries.get(messageId)?.delivery.fail(error);
  }

  remove(messageId: string): void {
    this.#deliveries.delete(messageId);
    this.#repairs.delete(messageId);
  }

  #dropExpiredRepairs(now: number): void {
    for (const [id, until] of this.#repairs) if (until <= now) this.#repairs.delete(id);
  }
}
