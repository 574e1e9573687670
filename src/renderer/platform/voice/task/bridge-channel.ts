import type { Dispose } from '#shared/async/disposable.ts';
import { OneShot } from '#shared/async/one-shot.ts';
import { parseJson } from '#shared/json.ts';
import type { AsrDevEvent, TaskTarget } from '#shared/voice/asr-sdk-dev.ts';
import type { TaskAbortSignal } from '#shared/voice/task-abort.ts';
import type { DesktopApi } from '../../../../page-bridge/desktop-api.ts';
import type { ChannelFactory, ChannelMessage, TaskChannel } from './types.ts';

type Bridge = DesktopApi['asrSdkDev'];

/** Creates channels that reach the recognition service through the main process. */
export function createBridgeChannelFactory(bridge: Bridge): ChannelFactory {
  return ({ target }) => new BridgeChannel(bridge, target);
}

class BridgeChannel implements TaskChannel {
  readonly quiesced: Promise<void>;
  readonly #bridge: Bridge;
  readonly #target: TaskTarget;
  /** Also names the text that the task leaves behind. */
  readonly #openId = crypto.randomUUID();
  readonly #quiet = new OneShot();
  #token: string | undefined;
  #stopListening: Dispose | undefined;
  #onMessage: ((text: string) => void) | undefined;
  #hasEnded = false;

  constructor(bridge: Bridge, target: TaskTarget) {
    this.#bridge = bridge;
    this.#target = target;
    this.quiesced = this.#quiet.promise;
  }

  async open(onMessage: (text: string) => void, signal: TaskAbortSignal): Promise<void> {
    this.#onMessage = onMessage;
    signal.onAbort(() => this.#close());
    try {
      this.#token = await this.#bridge.open(this.#openId, this.#target);
    } catch (error) {
      this.#quiet.resolve();
      throw error;
    }
    this.#stopListening = this.#bridge.onEvent(this.#token, (event) => {
      // The main process notices when the page does not confirm a message.
      this.#follow(event).catch(() => {});
    });
    if (signal.aborted) await this.#close();
  }

  async send(message: ChannelMessage): Promise<void> {
    const content = message.kind === 'text' ? message.text : message.bytes;
    await this.#bridge.send(this.#token!, content);
  }

  async #follow(event: AsrDevEvent): Promise<void> {
    if (event.type === 'closed') return this.#recover();
    this.#onMessage?.(event.text);
    await this.#bridge.confirm(event.token, event.receipt);
    const { type } = parseJson(event.text) as { type: string };
    if (type === 'completed' || type === 'error') await this.#accept();
  }

  /** Lets the service forget the text. */
  async #accept(): Promise<void> {
    this.#hasEnded = true;
    const acceptance = { deliveryId: this.#openId, accepted: true };
    await this.#bridge.sync('accepted', acceptance, this.#target.identityScope);
  }

  /** The connection may have broken after the speech was sent. Its text waits at the service then. */
  async #recover(): Promise<void> {
    try {
      if (this.#hasEnded) return;
      const { status, payload } = await this.#bridge.sync('drain', {}, this.#target.identityScope);
      const { deliveries = [] } =
        status === 200
          ? (parseJson(new TextDecoder().decode(payload)) as {
              deliveries?: { deliveryId: string; message: string }[];
            })
          : {};
      const own = deliveries.find(({ deliveryId }) => deliveryId === this.#openId);
      if (!own) return;
      this.#onMessage?.(own.message);
      await this.#accept();
    } finally {
      this.#end();
    }
  }

  async #close(): Promise<void> {
    // Until it is open, the request is still under way.
    if (this.#token === undefined) return;
    try {
      await this.#bridge.close(this.#token);
    } finally {
      this.#end();
    }
  }

  #end(): void {
    this.#stopListening?.();
    this.#quiet.resolve();
  }
}
