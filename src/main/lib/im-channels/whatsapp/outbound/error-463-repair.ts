import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { redactJid } from '../jids.ts';
import type { PendingDeliveries } from './pending-deliveries.ts';

interface Deps {
  deliveries: Pick<PendingDeliveries, 'markDeliveryRepairPending' | 'failDeliveryRepair'>;
  recreateSocketForRepair: (remoteJid: string | undefined) => Promise<void>;
  redeliverAfterSessionRepair: (messageId: string) => Promise<void>;
  log: CategoryLogger;
}

const cooldownMs = 10_000;
const repairDelayMs = 1000;

/** Repairs the session with a recipient when WhatsApp refuses a message with error 463. */
export class Error463Repair {
  readonly #deps: Deps;
  /** Until when further reports about a message are ignored. */
  readonly #cooldowns = new Map<string, number>();
  /** The repairs that have not begun, by message. */
  readonly #timers = new Map<string, NodeJS.Timeout>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  handleError463(
    messageId: string | null | undefined,
    remoteJid: string | null | undefined,
    source: string,
  ): void {
    if (!messageId) return;
    const now = Date.now();
    for (const [id, until] of this.#cooldowns) if (until <= now) this.#cooldowns.delete(id);
    if (this.#cooldowns.has(messageId)) return;
    this.#cooldowns.set(messageId, now + cooldownMs);
    const data = { messageId, remoteJid: redactJid(remoteJid), source };
    this.#deps.log.warn('Error 463 detected: stale Signal session, repairing', data);
    this.#deps.deliveries.markDeliveryRepairPending(messageId);
    const timer = setTimeout(() => {
      this.#timers.delete(messageId);
      void this.#repair(messageId, remoteJid ?? undefined);
    }, repairDelayMs);
    this.#timers.set(messageId, timer);
  }

  dispose(): void {
    for (const [messageId, timer] of this.#timers) {
      clearTimeout(timer);
      this.#deps.deliveries.failDeliveryRepair(messageId, new Error('WhatsApp session closed'));
    }
    this.#timers.clear();
    this.#cooldowns.clear();
  }

  async #repair(messageId: string, remoteJid: string | undefined): Promise<void> {
    const { recreateSocketForRepair, redeliverAfterSessionRepair, deliveries, log } = this.#deps;
    try {
      await recreateSocketForRepair(remoteJid);
      await redeliverAfterSessionRepair(messageId);
    } catch (error) {
      log.error('Error 463 session repair failed', { messageId, error: errorMessage(error) });
      const failure = error instanceof Error ? error : new Error(errorMessage(error));
      deliveries.failDeliveryRepair(messageId, failure);
    }
  }
}
