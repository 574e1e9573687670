import { createHash } from 'node:crypto';
import { t } from '#main/lib/desktop/language.ts';
import { delay, untilAborted } from '#shared/async/abort.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorMessage } from '#shared/errors.ts';
import type { ChannelRuntimeContext } from '../framework/plugins/channel-plugin.ts';
import {
  DEFAULT_LONG_POLL_TIMEOUT_MS,
  type IlinkAccount,
  type IlinkClient,
} from './ilink/ilink-client.ts';
import {
  type IlinkMessage,
  ilinkMessageSchema,
  MessageSource,
  type UpdatesResponse,
} from './ilink/ilink-records.ts';

interface Deps {
  context: Pick<ChannelRuntimeContext, 'report' | 'state' | 'log'>;
  client: Pick<IlinkClient, 'getUpdates' | 'notifyLifecycle'>;
  account: IlinkAccount;
  /** Resolves once the message is stored. */
  accept: (message: IlinkMessage) => Promise<void>;
}

const positionKey = 'updates';
const loginExpiredCode = -14;
const retryDelaysMs = [1000, 2000, 5000, 10_000, 30_000];
const acceptAttempts = 5;
const shortestPollMs = 500;

class LoginExpiredError extends Error {}

/** Receives the account's messages until the signal fires. */
export class PollLoop {
  readonly #deps: Deps;
  readonly #conversations = new KeyedMutex();
  readonly #accountDigest: string;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#accountDigest = createHash('sha256').update(deps.account.botToken).digest('hex');
  }

  async run(signal: AbortSignal): Promise<void> {
    const { context } = this.#deps;
    let failures = 0;
    /** Whether the service has answered the last request. */
    let isReachable = false;
    let status: 'connecting' | 'connected' | undefined;
    const show = (next: 'connecting' | 'connected', error?: string): void => {
      if (next !== status || error) context.report(next, error);
      status = next;
    };
    while (!signal.aborted) {
      try {
        if (!isReachable) {
          isReachable = await this.#announce();
          show(isReachable ? 'connected' : 'connecting');
        }
        const startedAt = Date.now();
        const updates = await this.#poll(signal);
        if (signal.aborted) return;
        const durationMs = Date.now() - startedAt;
        const isAnswered = durationMs < DEFAULT_LONG_POLL_TIMEOUT_MS;
        if (!isAnswered && !isReachable) throw new Error('The service does not answer');
        isReachable = isAnswered;
        show('connected');
        failures = 0;
        await this.#accept(updates, signal);
        // A service that answers at once without news must not be asked in a tight loop.
        const isTooFast = updates.msgs.length === 0 && durationMs < shortestPollMs;
        if (isTooFast) await waitFor(0, signal);
      } catch (error) {
        if (signal.aborted) return;
        if (error instanceof LoginExpiredError) {
          context.report('failed', t('channels.weixin.loginExpired'), { needsUser: true });
          return;
        }
        const reason = errorMessage(error);
        context.log.warn('Failed to poll for messages', { error: reason });
        show('connecting', t('channels.weixin.offline', { reason }));
        isReachable = false;
        await waitFor(failures++, signal);
      }
    }
  }

  async #poll(signal: AbortSignal): Promise<UpdatesResponse> {
    const { client, account } = this.#deps;
    const updates = await client.getUpdates({
      baseUrl: account.baseUrl,
      token: account.botToken,
      get_updates_buf: this.#readPosition(),
      abortSignal: signal,
    });
    const { ret, errcode, errmsg } = updates;
    const code = ret || errcode;
    if (code === loginExpiredCode) throw new LoginExpiredError();
    if (code) throw new Error(errmsg || `The service answered with the code ${code}`);
    return updates;
  }

  /** Accepts the messages of each conversation in order, and only then moves on in the service's updates. */
  async #accept({ msgs, get_updates_buf }: UpdatesResponse, signal: AbortSignal): Promise<void> {
    const { state, log } = this.#deps.context;
    const messages = msgs.flatMap((raw) => {
      const { data, error } = ilinkMessageSchema.safeParse(raw);
      if (error) log.warn('Ignored a message of an unknown form', { issues: error.issues.length });
      return data && data.message_type !== MessageSource.BOT ? [data] : [];
    });
    await Promise.all(
      messages.map((message) =>
        this.#conversations.run(message.from_user_id, () => this.#acceptOne(message, signal)),
      ),
    );
    if (!get_updates_buf || signal.aborted) return;
    state.set(positionKey, { account: this.#accountDigest, cursor: get_updates_buf });
  }

  /** A message that fails again and again is dropped, because it would hold up all later ones. */
  async #acceptOne(message: IlinkMessage, signal: AbortSignal): Promise<void> {
    const { accept, context } = this.#deps;
    for (let attempt = 0; attempt < acceptAttempts && !signal.aborted; attempt++) {
      try {
        await untilAborted(accept(message), signal);
        return;
      } catch (error) {
        if (signal.aborted) return;
        context.log.error('Failed to accept a message', { attempt, error: errorMessage(error) });
        await waitFor(attempt, signal);
      }
    }
  }

  /** Returns whether the service has confirmed that the bot listens. */
  async #announce(): Promise<boolean> {
    const { client, account, context } = this.#deps;
    const { baseUrl, botToken: token } = account;
    try {
      await client.notifyLifecycle('start', { baseUrl, token });
      return true;
    } catch (error) {
      context.log.warn('Failed to announce the start', { error: errorMessage(error) });
      return false;
    }
  }

  /** A position is only valid for the account that received it. */
  #readPosition(): string | undefined {
    const stored = this.#deps.context.state.get(positionKey) as
      | { account: string; cursor: string }
      | undefined;
    return stored?.account === this.#accountDigest ? stored.cursor : undefined;
  }
}

async function waitFor(failures: number, signal: AbortSignal): Promise<void> {
  await delay(retryDelaysMs[Math.min(failures, retryDelaysMs.length - 1)]!, signal).catch(() => {});
}
