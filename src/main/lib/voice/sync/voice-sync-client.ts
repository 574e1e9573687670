import type { GatewayEvent } from '#main/lib/device-sync/gateway/device-gateway-client.ts';
import type { GatewayConnectionLease } from '#main/lib/device-sync/gateway/gateway-connection.ts';
import { GatewayError } from '#main/lib/device-sync/gateway/gateway-error.ts';
import { onGatewaySyncEvent } from '#main/lib/device-sync/gateway/push-dispatch.ts';
import { delay } from '#shared/async/abort.ts';
import { backoffDelay } from '#shared/async/backoff.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { OneShot } from '#shared/async/one-shot.ts';
import { CodedError, errorMessage, hasErrorCode } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { SyncResponse } from '#shared/voice/asr-sdk-dev.ts';
import { decodeServiceText } from '#shared/voice/task-messages.ts';
import {
  VOICE_EVENT,
  VOICE_ROUTE,
  VOICE_STREAM,
  voiceSessionSchema,
} from '#shared/voice/voice-gateway.ts';
import { VoiceChannel, type VoiceChannelOptions } from './voice-channel.ts';

/** The session of this computer at the recognition service. */
export interface VoiceSessionSnapshot {
  /** "sync-recovery" once there is a session. It then outlives broken connections. */
  scope: 'connecting' | 'sync-recovery';
  uid: string;
  orgId: string;
  sid: string;
  /** Grows when the service has forgotten the former session. */
  connectionEpoch: number;
}

interface Options {
  lease: GatewayConnectionLease;
  environment: string;
  onGatewayEvent: (listener: (event: GatewayEvent) => void) => Dispose;
  /** Called when the session snapshot has changed. */
  onChanged: () => void;
  /** How long tasks survive without a connection. */
  recoveryMs?: number;
  log: CategoryLogger;
}

const connectBackoff = { firstMs: 1000, maxMs: 30_000 };

/** Carries recognition tasks over the device gateway, whose connection belongs to somebody else. */
export class VoiceSyncClient {
  /** Resolves once the client has stopped and all its tasks are quiet. */
  readonly closed: Promise<void>;
  readonly #options: Options;
  readonly #closed = new OneShot();
  readonly #channels = new Map<string, VoiceChannel>();
  readonly #subscriptions: Dispose[] = [];
  #connection = new OneShot();
  #recovery: NodeJS.Timeout | undefined;
  /** Grows with each change of the gateway's connection, so that an attempt over a former one ends. */
  #attempt = 0;
  #sid = '';
  #epoch = 0;
  #isStopped = false;

  constructor(options: Options) {
    this.#options = options;
    this.closed = this.#closed.promise;
  }

  get deviceId(): string {
    return this.#options.lease.deviceId;
  }

  start(): void {
    const { lease, onGatewayEvent } = this.#options;
    this.#subscriptions.push(
      onGatewayEvent((event) => {
        if (event.kind !== 'state') return;
        if (event.state === 'ready') void this.#connect();
        else this.#noteDisconnected();
      }),
      onGatewaySyncEvent(VOICE_STREAM, {
        listener: ({ eventType, eventKey, data }) => {
          const channel = this.#channels.get(eventKey);
          if (eventType === VOICE_EVENT.message) channel?.receive(decodeServiceText(data));
          else if (eventType === VOICE_EVENT.closed)
            channel?.lose('The service has closed the task');
        },
      }),
    );
    if (lease.client.getState() === 'ready') void this.#connect();
    else this.#noteDisconnected();
  }

  getSessionSnapshot(): VoiceSessionSnapshot {
    const { userId, orgId } = this.#options.lease.connection;
    return {
      scope: this.#sid ? 'sync-recovery' : 'connecting',
      uid: userId,
      orgId: orgId ?? '',
      sid: this.#sid,
      connectionEpoch: this.#epoch,
    };
  }

  openChannel(openId: string, options: Omit<VoiceChannelOptions, 'openId' | 'call'>): VoiceChannel {
    if (this.#channels.has(openId)) throw new CodedError('ASR_DEV_INVALID_REQUEST');
    const call = async (route: string, body: object): Promise<unknown> => {
      const { status, payload } = await this.request(route, body);
      if (status >= 200 && status < 300) return parseJson(Buffer.from(payload).toString());
      throw new Error(`${route} was refused with ${status}`);
    };
    const channel = new VoiceChannel({ ...options, openId, call });
    this.#channels.set(openId, channel);
    void channel.quiesced.then(() => this.#channels.delete(openId));
    return channel;
  }

  /** Sends a request, again if the connection breaks. The service recognises repeated ones. */
  async request(route: string, body: object): Promise<SyncResponse> {
    const { client } = this.#options.lease;
    const payload = Buffer.from(JSON.stringify(body));
    for (;;) {
      await this.#connection.promise;
      try {
        return { ...(await client.call(route, payload)), headers: {} };
      } catch (error) {
        if (error instanceof GatewayError && error.upstreamStatus !== undefined)
          return {
            status: error.upstreamStatus,
            payload: error.payload ?? Buffer.of(),
            headers: {},
          };
        // A connection that has died silently shows only in calls that time out.
        const isFinal =
          error instanceof GatewayError && !hasErrorCode(error, 'CONNECTION_LOST', 'NOT_CONNECTED');
        if (isFinal || client.unavailable || this.#isStopped) throw error;
      }
    }
  }

  stop(reason: string): void {
    if (this.#isStopped) return;
    this.#isStopped = true;
    this.#attempt += 1;
    this.#options.log.debug('Stopping voice sync', { reason });
    clearTimeout(this.#recovery);
    disposeAll(this.#subscriptions.splice(0));
    const channels = [...this.#channels.values()];
    this.#loseTasks(reason);
    this.#connection.reject(new CodedError('ASR_DEV_STALE'));
    void Promise.all(channels.map(({ quiesced }) => quiesced)).then(() => this.#closed.resolve());
  }

  /** Tries until the service answers or the gateway's connection breaks. */
  async #connect(): Promise<void> {
    const { lease, environment, log } = this.#options;
    const attempt = (this.#attempt += 1);
    const body = Buffer.from(JSON.stringify({ environment }));
    for (let retries = 0; attempt === this.#attempt; retries += 1) {
      try {
        const { payload } = await lease.client.call(VOICE_ROUTE.connect, body);
        const { sid } = voiceSessionSchema.parse(parseJson(payload.toString()));
        if (attempt === this.#attempt) this.#noteConnected(sid);
        return;
      } catch (error) {
        log.warn('Failed to connect to the recognition service', { error: errorMessage(error) });
        await delay(backoffDelay(retries, connectBackoff));
      }
    }
  }

  #noteConnected(sid: string): void {
    clearTimeout(this.#recovery);
    this.#recovery = undefined;
    if (sid !== this.#sid) {
      this.#loseTasks('The service has forgotten the session');
      this.#sid = sid;
      this.#epoch += 1;
    }
    this.#connection.resolve();
    this.#options.onChanged();
  }

  #noteDisconnected(): void {
    this.#attempt += 1;
    this.#connection.resolve();
    this.#connection = new OneShot();
    const { recoveryMs = 60_000 } = this.#options;
    this.#recovery ??= setTimeout(() => {
      this.#recovery = undefined;
      this.#loseTasks('The connection was lost');
      this.#connection.reject(new CodedError('ASR_DEV_UNAVAILABLE'));
      this.#connection = new OneShot();
    }, recoveryMs).unref();
  }

  #loseTasks(reason: string): void {
    for (const channel of this.#channels.values()) channel.lose(reason);
  }
}
