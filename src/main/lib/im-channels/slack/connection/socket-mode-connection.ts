import { SocketModeClient, type SocketModeOptions } from '@slack/socket-mode';
import type { WebClientOptions } from '@slack/web-api';
import { type Dispatcher, getGlobalDispatcher } from 'undici';
import type { Duplex } from 'node:stream';
import { isRecord } from '#shared/json.ts';
import type { ChannelRuntimeContext } from '../../framework/plugins/channel-plugin.ts';
import { isRefusal } from '../slack-api.ts';

/** An event, a slash command or a press, as Slack's client passes it on. */
export interface SlackEnvelope {
  type: string;
  body: Record<string, unknown>;
  /** Without it, Slack delivers an event again. */
  ack(response?: Record<string, unknown>): Promise<void>;
}

interface Options {
  appToken: string;
  clientOptions: WebClientOptions;
  fetch: typeof globalThis.fetch;
  /** How long an answer to a ping may take, and how long a reconnect waits at first. */
  pingTimeoutMs?: number;
  onEnvelope: (envelope: SlackEnvelope) => void;
  report: ChannelRuntimeContext['report'];
  /** Called if the client cannot reconnect by itself. */
  onLost: (error: unknown) => void;
}

/** Slack's own difficulties. Every other refusal stays until the user changes something. */
const transientErrors = new Set<unknown>([
  'fatal_error',
  'internal_error',
  'ratelimited',
  'request_timeout',
  'service_unavailable',
  'team_added_to_org',
]);

/** Receives what happens in the workspace. Slack's client replaces broken and expiring connections by itself. */
export class SocketModeConnection {
  readonly #client: ReconnectingClient;
  readonly #sockets = new Set<Duplex>();

  constructor(options: Options) {
    const { appToken, clientOptions, fetch, pingTimeoutMs, onEnvelope, report, onLost } = options;
    this.#client = new ReconnectingClient(
      {
        appToken,
        clientOptions: { ...clientOptions, fetch: failIfRefused(fetch) },
        logger: clientOptions.logger,
        clientPingTimeout: pingTimeoutMs,
        dispatcher: { dispatch: (options, handler) => this.#dispatch(options, handler) },
      },
      onLost,
    );
    this.#client.on('connected', () => report('connected'));
    // Slack's client waits for some seconds before it reports that it reconnects.
    this.#client.onCut = () => report('connecting');
    this.#client.on('slack_event', onEnvelope);
  }

  /** Throws if Slack refuses the token or cannot be reached. */
  async open(): Promise<void> {
    await this.#client.start();
  }

  async close(): Promise<void> {
    this.#client.removeAllListeners('connected');
    this.#client.onCut = () => {};
    this.#client.removeAllListeners('slack_event');
    await this.#client.disconnect();
    // Slack's client cannot close a socket whose other side does not answer.
    for (const socket of this.#sockets) socket.destroy();
  }

  /** Connects like all other requests of the application, through the user's proxy. */
  #dispatch(options: Dispatcher.DispatchOptions, handler: Dispatcher.DispatchHandler): boolean {
    const upgrade = handler.onRequestUpgrade?.bind(handler);
    if (upgrade) {
      handler.onRequestUpgrade = (controller, status, headers, socket) => {
        this.#sockets.add(socket);
        socket.once('close', () => this.#sockets.delete(socket));
        upgrade(controller, status, headers, socket);
      };
    }
    return getGlobalDispatcher().dispatch(options, handler);
  }
}

/** Slack's client starts itself again after a broken connection, and leaves a failure of that unhandled. */
class ReconnectingClient extends SocketModeClient {
  /** Called when the connection breaks, but not when an expired one closes after its replacement has opened. */
  onCut = (): void => {};
  readonly #onLost: (error: unknown) => void;
  #wasStarted = false;

  constructor(options: SocketModeOptions, onLost: (error: unknown) => void) {
    super(options);
    this.#onLost = onLost;
    this.on('close', (socket: unknown) => {
      if (socket === this.websocket) this.onCut();
    });
  }

  override async start(): ReturnType<SocketModeClient['start']> {
    const isReconnect = this.#wasStarted;
    this.#wasStarted = true;
    try {
      return await super.start();
    } catch (error) {
      const cause = error instanceof Error ? error.cause : undefined;
      const reason = isRefusal(cause) ? cause : error;
      if (!isReconnect) throw reason;
      this.#onLost(reason);
      return { ok: false };
    }
  }
}

/** Slack's client repeats most refused calls for ever, unless they fail. */
function failIfRefused(fetch: typeof globalThis.fetch): typeof globalThis.fetch {
  return async (...request) => {
    const response = await fetch(...request);
    const answer: unknown = await response
      .clone()
      .json()
      .catch(() => undefined);
    if (!isRecord(answer) || answer.ok !== false || transientErrors.has(answer.error)) {
      return response;
    }
    throw Object.assign(new Error(String(answer.error)), { data: answer });
  };
}
