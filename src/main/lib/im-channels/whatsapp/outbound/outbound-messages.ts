import { createHash } from 'node:crypto';
import { delay } from '#shared/async/abort.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ReachoutTimelocks } from '../auth/reachout-timelock.ts';
import { redactJid } from '../jids.ts';
import type { SendOptions, WhatsAppMessage, WhatsAppSocket } from '../library/whatsapp-library.ts';
import { DeliveryWaiter } from './delivery-waiter.ts';
import type { PendingDeliveries } from './pending-deliveries.ts';
import {
  buildError463DeliveryError,
  computeSendRetryDelay,
  isRetryableSendError,
  SEND_RETRY_MAX_ATTEMPTS,
} from './send-errors.ts';

export interface OutboundRoute {
  chatJid: string;
  /** Other addresses of the same conversation. */
  fallbackChatJids: readonly string[];
}

interface Deps {
  getSocket: () => WhatsAppSocket | undefined;
  authDir: string;
  deliveries: PendingDeliveries;
  timelocks: Pick<ReachoutTimelocks, 'getActiveReachoutTimelock'>;
  /** Called with every message that was sent. */
  trackOutboundMessage: (message: WhatsAppMessage) => void;
  signal: AbortSignal;
  settleMs?: number;
  log: CategoryLogger;
}

/** WhatsApp answers within this time if it refuses a message. */
const defaultSettleMs = 2000;
/** Each further attempt can make WhatsApp restrict the account for longer. */
const maxRepairAttempts = 2;
const mediaUploadTimeoutMs = 60_000;
/** The part of an id before its mark. */
const unmarkedLength = 14;

/** Sends single messages and finds out whether they arrive. */
export class OutboundMessages {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /**
   * Resolves with the message's id once it counts as delivered. Transient failures are retried under the same id, so
   * that a message whose confirmation was lost is not shown twice.
   */
  async sendTrackedMessage(
    route: OutboundRoute,
    content: Record<string, unknown>,
    opts: SendOptions = {},
  ): Promise<string> {
    const { getSocket, signal, log } = this.#deps;
    let lastError: unknown = new Error('Socket not available');
    for (let attempt = 1; attempt <= SEND_RETRY_MAX_ATTEMPTS; attempt += 1) {
      const data = { attempt, recipient: redactJid(route.chatJid) };
      const socket = getSocket();
      if (socket) {
        try {
          return await this.#sendOnce(socket, route, content, opts);
        } catch (error) {
          lastError = error;
          if (!isRetryableSendError(error)) throw error;
          log.warn('Failed to send a WhatsApp message', { ...data, error: errorMessage(error) });
        }
      } else log.warn('No WhatsApp socket to send a message', data);
      if (attempt < SEND_RETRY_MAX_ATTEMPTS) await delay(computeSendRetryDelay(attempt), signal);
    }
    throw lastError;
  }

  /** Sends a refused message again after its session was repaired. Throws if that has no prospect. */
  async redeliverAfterSessionRepair(messageId: string): Promise<void> {
    const { deliveries, timelocks } = this.#deps;
    const pending = deliveries.get(messageId);
    if (!pending) return;
    const { chatJid, fallbackChatJids, repairAttempts, authDir, content } = pending;
    const timelock = await timelocks.getActiveReachoutTimelock(Date.now(), authDir);
    if (timelock || repairAttempts >= maxRepairAttempts) {
      throw buildError463DeliveryError(pending, timelock);
    }
    const target = [chatJid, ...fallbackChatJids][repairAttempts] ?? chatJid;
    // WhatsApp did not accept the refused message, so its id cannot be used again.
    const opts = { messageId: createMessageId(messageId, 'repaired') };
    const socket = pending.getSocket();
    if (!socket) throw new Error('Socket not available');
    const sent = await this.#send(socket, target, content, opts);
    deliveries.remove(messageId);
    deliveries.registerPendingDelivery(sent, {
      ...pending,
      opts,
      repairAttempts: repairAttempts + 1,
    });
  }

  async #sendOnce(
    socket: WhatsAppSocket,
    { chatJid, fallbackChatJids }: OutboundRoute,
    content: Record<string, unknown>,
    opts: SendOptions,
  ): Promise<string> {
    const { deliveries, getSocket, authDir, settleMs = defaultSettleMs } = this.#deps;
    const messageId = await this.#send(socket, chatJid, content, opts);
    const delivery = new DeliveryWaiter(settleMs);
    deliveries.registerPendingDelivery(messageId, {
      chatJid,
      fallbackChatJids,
      content,
      opts,
      getSocket,
      authDir,
      delivery,
    });
    await delivery.settled;
    return messageId;
  }

  async #send(
    socket: WhatsAppSocket,
    jid: string,
    content: Record<string, unknown>,
    opts: SendOptions,
  ): Promise<string> {
    const message = await socket.sendMessage(jid, content, { mediaUploadTimeoutMs, ...opts });
    const messageId = message?.key.id;
    if (!messageId) throw new Error('WhatsApp send response did not include a message ID');
    this.#deps.trackOutboundMessage(message);
    return messageId;
  }
}

/**
 * Returns the id that a part of a reply always has, in the form that WhatsApp's own clients use. Its end is a mark by which
 * the application knows it on all computers of the account.
 */
export function createMessageId(...names: string[]): string {
  const id = `3EB0${toHex(names.join('\0'))}`.slice(0, unmarkedLength);
  return id + markOf(id);
}

/** Returns whether an agent has written the message. The user's own messages come from the same account. */
export function isAgentMessageId(id: string): boolean {
  return id.slice(unmarkedLength) === markOf(id.slice(0, unmarkedLength));
}

const markOf = (id: string): string => toHex(`agent\0${id}`).slice(0, 8);

const toHex = (text: string): string =>
  createHash('sha256').update(text).digest('hex').toUpperCase();
