import { WSClient } from '@wecom/aibot-node-sdk';
import { t } from '#main/lib/desktop/language.ts';
import { getWebSocketAgent } from '#main/lib/network/proxy/web-socket-agent.ts';
import { delay } from '#shared/async/abort.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorCode } from '#shared/errors.ts';
import type { ChannelRuntimeContext } from '../../framework/plugins/channel-plugin.ts';
import { toBotError, type WecomBotClient, WecomRefusal } from './bot-client.ts';

interface Account {
  botId: string;
  secret: string;
  wsUrl?: string;
}

const defaultUrl = 'wss://openws.work.weixin.qq.com';
const reconnectLimitMs = 30_000;
/** Together longer than the minute over which WeCom counts messages. */
const retryDelaysMs = [1000, 5000, 15_000, 45_000];

/** Keeps a bot's long connection open and reports its state. */
export class BotConnection {
  readonly client: WSClient;
  readonly #signal: AbortSignal;
  readonly #authenticated = new Emitter();
  #isReady = false;

  constructor({ botId, secret, wsUrl }: Account, context: ChannelRuntimeContext) {
    const { log, signal } = context;
    const address = wsUrl || defaultUrl;
    this.#signal = signal;
    this.client = new WSClient({
      botId,
      secret,
      wsUrl: address,
      maxReconnectAttempts: -1,
      // The framework tries again with longer delays, because the credentials are probably wrong.
      maxAuthFailureAttempts: 0,
      wsOptions: {
        // Each connection reads it anew, so that it follows the user's proxy.
        get agent() {
          return getWebSocketAgent(address);
        },
      },
      // The further arguments can hold messages, so they are not logged.
      logger: {
        debug: () => {},
        info: () => {},
        warn: (message) => log.warn('WeCom client', { message }),
        error: (message) => log.warn('WeCom client', { message }),
      },
    });
    let reason: string | undefined;
    this.client.on('authenticated', () => {
      this.#isReady = true;
      reason = undefined;
      context.report('connected');
      this.#authenticated.emit();
    });
    this.client.on('disconnected', () => (this.#isReady = false));
    this.client.on('reconnecting', () => {
      context.report('connecting', reason && t('channels.wecomBot.offline', { reason }));
    });
    this.client.on('error', (error) => {
      const code = errorCode(error);
      if (code !== 'WS_AUTH_FAILURE_EXHAUSTED') reason = code ?? error.message;
      else context.report('failed', t('channels.wecomBot.refused', { reason: reason ?? code }));
    });
    this.client.on('event.disconnected_event', () => {
      context.report('failed', t('channels.wecomBot.takenOver'), { needsUser: true });
    });
  }

  open(): void {
    this.client.connect();
  }

  close(): void {
    this.#isReady = false;
    this.client.disconnect();
  }

  /**
   * Sends once the connection is open, and again after a lost answer or when the rate limit has passed. A message whose
   * answer was lost may have arrived, so `send` should name it in the same way each time. Throws a `WecomRefusal` if
   * WeCom refuses it.
   */
  async send<Result>(send: (client: WecomBotClient) => Promise<Result>): Promise<Result> {
    for (let attempt = 0; ; attempt++) {
      await this.#whenReady();
      try {
        return await send(this.client);
      } catch (reason) {
        const error = toBotError(reason);
        const isFinal = error instanceof WecomRefusal && !error.isRateLimit;
        const delayMs = retryDelaysMs[attempt];
        if (isFinal || delayMs === undefined) throw error;
        await delay(delayMs, this.#signal);
      }
    }
  }

  async #whenReady(): Promise<void> {
    if (this.#isReady) return;
    const authenticated = new Promise<void>((resolve) => {
      const stop = this.#authenticated.on(() => {
        stop();
        resolve();
      });
    });
    const options = { signal: this.#signal, what: 'The connection to WeCom' };
    await withDeadline(reconnectLimitMs, () => authenticated, options);
  }
}
