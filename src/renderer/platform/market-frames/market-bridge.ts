import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { parseBridgeAsyncComplete } from '#shared/market-bridge/async-methods.ts';
import {
  type BridgeEvent,
  type BridgeReply,
  bridgeRequestSchema,
} from '#shared/market-bridge/messages.ts';
import type { BridgeInvocation } from '#shared/market-bridge/invoke-tracker.ts';
import { OriginAllowList } from '#shared/market-bridge/origin-allow-list.ts';
import type {
  BridgeHandlers,
  BridgeParams,
  MarketBridgeProtocol,
} from '#shared/market-bridge/protocol.ts';

export interface FrameBinding {
  /** Returns the frame's window, or null while there is none. */
  frameWindow: () => Window | null;
  /** The address that the frame was given. */
  frameUrl: string;
  /** The origins from which requests are accepted. */
  allowedOrigins: readonly string[];
  /** Records each finished request. */
  onInvoked: (invocation: BridgeInvocation) => void;
  log: CategoryLogger;
}

/** Answers the requests of one framed market page, and sends it events. */
export class MarketBridge {
  readonly #binding: FrameBinding;
  readonly #origins: OriginAllowList;
  readonly #stop: Dispose;
  /** When each request was accepted whose result follows in an event. */
  readonly #accepted = new Map<string, number>();
  #handlers: BridgeHandlers = {};
  /** The origin to which messages go. A page may move between the allowed origins, for example to sign in. */
  #pageOrigin: string;
  #isDisposed = false;

  constructor(binding: FrameBinding) {
    this.#binding = binding;
    this.#origins = new OriginAllowList(binding.allowedOrigins);
    this.#pageOrigin = new URL(binding.frameUrl).origin;
    const listener = (event: MessageEvent): void => void this.#receive(event);
    window.addEventListener('message', listener);
    this.#stop = () => window.removeEventListener('message', listener);
  }

  get isDisposed(): boolean {
    return this.#isDisposed;
  }

  /** Sends an event to the page. Nothing is sent once the frame has gone. */
  readonly send = (name: string, payload: unknown): void => {
    this.#post({ type: 'nuvikwork:market-event', name, payload });
    const completion = parseBridgeAsyncComplete(name, payload);
    if (!completion) return;
    const { requestId } = payload as { requestId: string };
    const startedAt = this.#accepted.get(requestId) ?? performance.now();
    this.#accepted.delete(requestId);
    this.#binding.onInvoked({
      ...completion,
      origin: this.#pageOrigin,
      params: { name: completion.objectId },
      durationMs: performance.now() - startedAt,
    });
  };

  dispose(): void {
    this.#isDisposed = true;
    this.#stop();
  }

  protected register(handlers: BridgeHandlers): void {
    this.#handlers = handlers;
  }

  /** Ignores other windows, and pages of other origins to which the frame has navigated. */
  async #receive({ source, origin, data }: MessageEvent): Promise<void> {
    const frame = this.#binding.frameWindow();
    if (!frame || source !== frame) return;
    const request = bridgeRequestSchema.safeParse(data);
    if (!request.success) return;
    if (!this.#origins.isAllowed(origin)) {
      this.#binding.log.warn('Rejected a request of a market page', { origin });
      return;
    }
    this.#pageOrigin = origin;
    const { id, method, params } = request.data;
    const startedAt = performance.now();
    const reply = await this.#answer(method, params);
    if (reply.ok && isRecord(reply.result) && typeof reply.result.requestId === 'string') {
      this.#accepted.set(reply.result.requestId, startedAt);
    }
    this.#post({ type: 'nuvikwork:market-reply', id, ...reply });
    this.#binding.onInvoked({
      method,
      origin,
      params,
      durationMs: performance.now() - startedAt,
      ...reply,
    });
  }

  async #answer(
    method: string,
    params: BridgeParams,
  ): Promise<{ ok: true; result?: unknown } | { ok: false; error: string }> {
    try {
      const handler = Object.hasOwn(this.#handlers, method)
        ? this.#handlers[method as keyof MarketBridgeProtocol]
        : undefined;
      if (!handler) throw new Error('METHOD_NOT_FOUND');
      return { ok: true, result: await handler(params) };
    } catch (error) {
      return { ok: false, error: errorMessage(error) };
    }
  }

  #post(message: BridgeReply | BridgeEvent): void {
    if (this.#isDisposed) return;
    this.#binding.frameWindow()?.postMessage(message, this.#pageOrigin);
  }
}
