import { getWebSocketAgent } from '#main/lib/network/proxy/web-socket-agent.ts';
import { onEffectiveProxyChanged } from '#main/lib/network/proxy/proxy-snapshot.ts';
import { DisposableStore } from '#shared/async/disposable.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { FeishuAddresses } from '../api/addresses.ts';
import { EventDispatcher, LoggerLevel, WSClient } from './sdk.ts';
import { startWsZombieDetector } from './zombie-detector.ts';

const handshakeTimeoutMs = 15_000;
/** The platform does not accept the application's credentials, or the application may not use connections. */
const refusedSettings = /\bcode=(?:403|514)\b/;

export type EventHandlers = Record<string, (event: never) => unknown>;

interface Deps {
  appId: string;
  appSecret: string;
  addresses: Pick<FeishuAddresses, 'openPlatform'>;
  fetch: typeof globalThis.fetch;
  /** By the platform's event types. An event whose handler throws is delivered again. */
  handlers: EventHandlers;
  report: (status: 'connecting' | 'connected') => void;
  /** Called if the platform refuses the connection for good. `needsUser` says that only other settings help. */
  onRefused: (reason: string, needsUser: boolean) => void;
  log: CategoryLogger;
}

type ClientOptions = ConstructorParameters<typeof WSClient>[0];

/** The connection over which the platform delivers events. It reconnects by itself. */
export class FeishuLongConnection {
  readonly #deps: Deps;
  readonly #resources = new DisposableStore();
  #client?: WSClient;
  #lastAliveAt = Date.now();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async open(): Promise<void> {
    const detector = startWsZombieDetector({
      isActive: () => this.#client?.getConnectionStatus().state === 'connected',
      getLastAliveAt: () => this.#lastAliveAt,
      onZombie: (silentMs) => {
        this.#deps.log.warn('The long connection is silent, reconnecting', { silentMs });
        void this.#connect();
      },
    });
    this.#resources.add(detector.stop);
    this.#resources.add(onEffectiveProxyChanged(() => this.#connect()));
    await this.#connect();
  }

  async close(): Promise<void> {
    await this.#resources.dispose();
    this.#closeClient();
  }

  async #connect(): Promise<void> {
    this.#closeClient();
    const { appId, appSecret, addresses, log, report } = this.#deps;
    report('connecting');
    const client = new WSClient({
      appId,
      appSecret,
      domain: addresses.openPlatform,
      httpInstance: this.#createHttpClient(),
      agent: getWebSocketAgent(addresses.openPlatform),
      handshakeTimeoutMs,
      // A client that was replaced reports nothing more.
      onReady: () => this.#report(client, 'connected'),
      onReconnecting: () => this.#report(client, 'connecting'),
      onReconnected: () => this.#report(client, 'connected'),
      onError: ({ message }) => {
        if (this.#client === client) this.#deps.onRefused(message, refusedSettings.test(message));
      },
      logger: this.#createLogger(),
      loggerLevel: LoggerLevel.trace,
    });
    this.#client = client;
    this.#lastAliveAt = Date.now();
    const eventDispatcher = new EventDispatcher({ logger: toSdkLogger(log) });
    await client.start({ eventDispatcher: eventDispatcher.register(this.#deps.handlers) });
  }

  #report(client: WSClient, ...status: Parameters<Deps['report']>): void {
    if (this.#client !== client) return;
    this.#lastAliveAt = Date.now();
    this.#deps.report(...status);
  }

  #closeClient(): void {
    const client = this.#client;
    this.#client = undefined;
    client?.close({ force: true });
  }

  /** The library asks for the connection's address with this client, which follows the user's proxy. */
  #createHttpClient(): ClientOptions['httpInstance'] {
    const request = async (options: {
      url?: string;
      method?: string;
      data?: unknown;
      headers?: Record<string, string>;
      timeout?: number;
    }): Promise<unknown> => {
      const response = await this.#deps.fetch(options.url!, {
        method: options.method?.toUpperCase(),
        headers: { 'Content-Type': 'application/json', ...options.headers },
        body: JSON.stringify(options.data),
        signal: AbortSignal.timeout(options.timeout ?? handshakeTimeoutMs),
      });
      if (!response.ok) throw new Error(`The platform answered ${response.status}`);
      // The library expects `data` even in a refusal, and would repeat the request for ever without it.
      return { data: {}, ...((await response.json()) as object) };
    };
    return { request } as ClientOptions['httpInstance'];
  }

  /** The library mentions the platform's signs of life only in its log. */
  #createLogger(): NonNullable<ClientOptions['logger']> {
    return {
      ...toSdkLogger(this.#deps.log),
      trace: (...messages: unknown[]) => {
        if (messages.flat().includes('receive pong')) this.#lastAliveAt = Date.now();
      },
    };
  }
}

/** Leaves out the library's other messages, because they hold messages of users and the connection's address. */
function toSdkLogger(log: CategoryLogger): NonNullable<ClientOptions['logger']> {
  const skip = (): void => {};
  const warn = (...messages: unknown[]): void => log.warn(messages.flat().map(String).join(' '));
  return { error: warn, warn: skip, info: skip, debug: skip, trace: skip };
}
