import { setTimeout as delay } from 'node:timers/promises';
import { getChatIdentityScope, waitForChatIdentityScope } from '#main/auth/identity/scope.ts';
import { waitAtMost } from '#shared/async/deadline.ts';
import type { Emitter } from '#shared/async/emitter.ts';
import { errorMessage } from '#shared/errors.ts';
import type { ChannelStatus } from '#shared/im-channels/channels.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ReplyChannels } from './channel-access.ts';
import { failedOutcome } from '../framework/platform-adapter/delivery-outcome.ts';
import type {
  DeliveryOutcome,
  FinalMessageRequest,
  LiveMessageRequest,
} from '../framework/plugins/reply-records.ts';

interface Deps {
  channels: ReplyChannels;
  /** Fires with the id of a channel whose status has changed. */
  onChannelChanged: Emitter<string>['on'];
  /** How long a message waits for a lost connection before it is sent again. */
  reconnectTimeoutMs?: number;
  /** The pauses before a message is sent again through a channel that is connected. */
  retryDelaysMs?: readonly number[];
  log: CategoryLogger;
}

/** A connection can take some seconds to notice that the network is gone. */
const defaultRetryDelaysMs = [1000, 5000, 20_000];

/** Sends messages to the platforms. Failures are outcomes, not exceptions. */
export class ReplyDelivery {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Shows one state of a growing message. The next state repairs a failure, so it is only logged. */
  async updateLive(request: LiveMessageRequest): Promise<void> {
    const { channels, log } = this.#deps;
    const { channelId } = request.target;
    try {
      const adapter = channels.getPlugin(channelId)?.message.adapter;
      const outcome = await channels.runWithChannelContext(channelId, () =>
        adapter?.updateLive?.(request),
      );
      if (outcome?.status !== 'failed') return;
      log.debug('Live update was not delivered', { channelId, error: outcome.error?.message });
    } catch (error) {
      log.debug('Failed to send a live update', { channelId, error: errorMessage(error) });
    }
  }

  async send(request: FinalMessageRequest): Promise<DeliveryOutcome> {
    try {
      const scope = getChatIdentityScope();
      // While a sign-in is renewed, nothing can be sent.
      if (scope) await waitForChatIdentityScope(scope);
      return await this.#deps.channels.sendFinal(request);
    } catch (error) {
      return failedOutcome('platform_send_failed', errorMessage(error));
    }
  }

  /**
   * Sends a message and, if the platform did not take all of it, sends it again, after a lost connection is back. Each
   * request has the same idempotency key, so that the platform's plugin repeats nothing that has arrived.
   */
  async sendReliably(
    request: FinalMessageRequest,
    isWanted: () => boolean,
  ): Promise<DeliveryOutcome> {
    const { retryDelaysMs = defaultRetryDelaysMs, log } = this.#deps;
    const { channelId } = request.target;
    let outcome = await this.send(request);
    for (const pause of retryDelaysMs) {
      if (!mayRetry(outcome)) break;
      const error = outcome.error?.message;
      log.warn('Failed to deliver a reply, sending it again', { channelId, error });
      if (!(await this.#untilReady(channelId, pause)) || !isWanted()) break;
      outcome = await this.send(request);
    }
    return outcome;
  }

  /** Returns false if the channel does not come back in time. No message waits for one that was switched off. */
  async #untilReady(channelId: string, pause: number): Promise<boolean> {
    const { onChannelChanged, reconnectTimeoutMs = 30 * 60_000 } = this.#deps;
    const isSettled = (): boolean => !this.#hasStatus(channelId, 'connecting', 'failed');
    if (isSettled()) await delay(pause);
    if (isSettled()) return true;
    let stopListening = (): void => {};
    const settled = new Promise<void>((resolve) => {
      stopListening = onChannelChanged((changed) => {
        if (changed === channelId && isSettled()) resolve();
      });
    });
    try {
      await waitAtMost(reconnectTimeoutMs, settled);
    } finally {
      stopListening();
    }
    // A channel that has just connected can still be completing its start.
    await delay(Math.min(pause, 1000));
    return isSettled();
  }

  #hasStatus(channelId: string, ...statuses: ChannelStatus[]): boolean {
    try {
      return statuses.includes(this.#deps.channels.getStatus(channelId));
    } catch {
      // The user has signed out, and the channel has stopped.
      return false;
    }
  }
}

function mayRetry({ status, error, retry, parts }: DeliveryOutcome): boolean {
  if (retry?.strategy === 'none') return false;
  // A platform that does not name the missing parts cannot send only these.
  if (status !== 'failed' && !(status === 'partial_failed' && parts)) return false;
  return [error, ...(parts ?? []).map((part) => part.error)].some((reason) => reason?.retryable);
}
