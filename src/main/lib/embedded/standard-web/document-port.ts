import type { Guest, GuestBridge, GuestShell } from '#platform/shell/guests/api.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { NATIVE_BROWSER_IPC } from '#shared/embedded-apps/bridge-channels.ts';
import { guestBridgeScript } from '#shared/embedded-apps/guest-bridges.ts';
import { isRecord } from '#shared/json.ts';
import type { StandardWebPortOffer } from '#shared/standard-web/opening.ts';

interface PendingRequest {
  id: unknown;
  address: string;
  timer: NodeJS.Timeout;
  finish: (error?: Error) => void;
}

const channels = { offer: 'standard-web:offer', message: 'standard-web:message' };
const requestTimeoutMs = 60_000;
/** A page that sends more before its host listens is broken. */
const maxBacklog = 256;

/**
 * The line between a guest's document and the page that shows it. The document gets a message port, as if both were in
 * one browser.
 */
export class DocumentPort {
  /** Called when the document asks for its port. */
  onRequested: () => void = () => {};
  readonly #timeoutMs: number;
  readonly #messages = new Emitter<unknown>();
  #backlog: unknown[] = [];
  #hasListener = false;
  #bridge: GuestBridge | undefined;
  #request: PendingRequest | undefined;
  #nonce: string | undefined;

  /** `timeoutMs` limits how long a document waits for its port. */
  constructor(timeoutMs = requestTimeoutMs) {
    this.#timeoutMs = timeoutMs;
  }

  /** The address of the document that waits for its port. */
  get requestedBy(): string | undefined {
    return this.#request?.address;
  }

  /**
   * Prepares the guest's later documents, as far as they belong to these origins. Others find nothing of the application.
   * Await it before the first document loads.
   */
  async attach(guest: Pick<Guest, 'addBridge'>, origins: readonly string[]): Promise<void> {
    this.#bridge = await guest.addBridge({
      script: `(shell) => {
        if (!(${String(isAmong)})(location.origin, ${JSON.stringify(origins)})) return;
        (${String(openPorts)})(shell, ${JSON.stringify(channels)});
        (${guestBridgeScript('web-container')})(shell);
      }`,
      answer: (channel, [first, second], { address }) =>
        channel === channels.message
          ? this.#receive(first, second)
          : this.#answer(channel, first, address),
    });
  }

  /** Gives the document a port. The one that it had is closed. */
  offer(offer: StandardWebPortOffer): void {
    this.#nonce = offer.deliveryNonce;
    this.#backlog = [];
    this.#bridge?.post(channels.offer, offer);
    this.#finishRequest();
  }

  revoke(offer: StandardWebPortOffer): void {
    this.#nonce = undefined;
    this.#backlog = [];
    this.#bridge?.post(channels.offer, { ...offer, revoked: true });
  }

  /** Ends the document's wait for a port. */
  cancelRequest(): void {
    this.#finishRequest(new Error('The application has closed the connection'));
  }

  post(message: unknown): void {
    const nonce = this.#nonce;
    if (nonce) this.#bridge?.post(channels.message, { nonce, message });
  }

  /** Calls the listener with the document's messages, also with those that came before. */
  listen(listener: (message: unknown) => void): Dispose {
    this.#hasListener = true;
    for (const message of this.#backlog.splice(0)) listener(message);
    const stop = this.#messages.on(listener);
    return () => {
      this.#hasListener = false;
      stop();
    };
  }

  #receive(nonce: unknown, message: unknown): void {
    if (nonce !== this.#nonce) return;
    if (this.#hasListener) this.#messages.emit(message);
    else if (this.#backlog.length < maxBacklog) this.#backlog.push(message);
  }

  #answer(channel: string, request: unknown, address: string): Promise<true> | undefined {
    if (channel === NATIVE_BROWSER_IPC.cancel) {
      if (this.#request?.id === request) this.cancelRequest();
      return undefined;
    }
    const { id, message } = isRecord(request) ? request : {};
    if (!isRecord(message) || message.type !== 'connect') throw new Error('Unknown request');
    this.#finishRequest(new Error('The document has asked again'));
    return new Promise((resolve, reject) => {
      const expire = (): void => this.#finishRequest(new Error('The application does not answer'));
      const finish = (error?: Error): void => (error ? reject(error) : resolve(true));
      this.#request = { id, address, timer: setTimeout(expire, this.#timeoutMs).unref(), finish };
      this.onRequested();
    });
  }

  #finishRequest(error?: Error): void {
    const request = this.#request;
    this.#request = undefined;
    clearTimeout(request?.timer);
    request?.finish(error);
  }
}

// These functions are serialised into pages, so they may reference nothing but their arguments.

/** Returns whether an origin is listed, or is a direct subdomain of one that is listed as "https://*.example.com". */
function isAmong(origin: string, origins: readonly string[]): boolean {
  const parent = origin.replace(/\/\/[^./]+\./, '//*.');
  return origins.includes(origin) || origins.includes(parent);
}

/** Opens ports in a guest's document. */
function openPorts(shell: GuestShell, names: typeof channels): void {
  let current: { nonce: unknown; port: MessagePort } | undefined;
  shell.on(names.offer, (value) => {
    const offer = value as StandardWebPortOffer;
    if (offer.revoked) {
      if (current?.nonce !== offer.deliveryNonce) return;
      current.port.close();
      current = undefined;
      window.postMessage(offer, location.origin);
      return;
    }
    current?.port.close();
    const { port1: port, port2 } = new MessageChannel();
    const nonce = offer.deliveryNonce;
    port.addEventListener('message', ({ data }) => shell.send(names.message, nonce, data));
    port.start();
    current = { nonce, port };
    window.postMessage(offer, location.origin, [port2]);
  });
  shell.on(names.message, (value) => {
    const { nonce, message } = value as { nonce: unknown; message: unknown };
    if (current?.nonce === nonce) current?.port.postMessage(message);
  });
}
