import { createNonce } from '#shared/embedded-apps/protocol.ts';
import { type RelayAssociation, type RelayMessage, relayMessage } from './relay-messages.ts';
import { closePorts, type MessageTarget, RelayTransport } from './relay-transport.ts';

/** The framed document that a portal speaks for. */
export interface RelayTarget {
  readonly window: Window;
  readonly origin: string;
  /** The portal's own origin, which the document has to name. */
  readonly portalOrigin: string;
  readonly local?: MessageTarget;
}

/** Serves the documents of the frame, one after another. */
export interface RelayListener {
  /** Returns a port that leads to the host. */
  readonly openPort: () => Promise<MessagePort>;
  /** The document has taken its port. */
  readonly onConnected?: (association: Required<RelayAssociation>) => void;
}

/** The portal's end: it gives the document in its frame a port to the host, and never reads what goes over it. */
export class PortalRelay extends RelayTransport {
  readonly #target: RelayTarget;
  readonly #check: () => 'TARGET_INVALID' | undefined;
  #listener: RelayListener | undefined;
  #association: Required<RelayAssociation> | undefined;

  /** `check` returns why the target may not be served, if so. */
  constructor(target: RelayTarget, check: () => 'TARGET_INVALID' | undefined) {
    super(target.local);
    this.#target = target;
    this.#check = check;
    this.state = 'starting';
    this.install();
    this.started();
  }

  capabilities(): { readonly relay: 1; readonly documentInfo: 1 } {
    return { relay: 1, documentInfo: 1 };
  }

  /** Serves the target's documents from now on, with one listener at a time. */
  bind(listener: RelayListener): void {
    this.#listener = listener;
    this.#post(relayMessage('available'));
  }

  unbind(listener: RelayListener): void {
    if (this.#listener !== listener) return;
    this.#listener = undefined;
    this.notify('closed');
    this.#association = undefined;
  }

  protected override current(): boolean {
    return this.#check() === undefined;
  }

  protected override trusted({ source, origin }: MessageEvent<unknown>): boolean {
    return source === this.#target.window && origin === this.#target.origin;
  }

  protected override receive(message: RelayMessage, ports: readonly MessagePort[]): void {
    closePorts(ports);
    if (!this.#listener) return;
    const association = this.#association;
    switch (message.type) {
      case 'nuvikwork/transport/relay/probe':
        this.#post(relayMessage('available'));
        break;
      case 'nuvikwork/transport/relay/app-ready':
        void this.#connect(message, this.#listener);
        break;
      case 'nuvikwork/transport/relay/connected':
        if (association && association.relayNonce === message.relayNonce) {
          this.#post(relayMessage('endpoint-ready', association));
          this.#listener.onConnected?.(association);
        }
        break;
      case 'nuvikwork/transport/relay/abort':
        if (this.abortMatches(message, association)) this.#association = undefined;
        break;
      case 'nuvikwork/transport/relay/available':
      case 'nuvikwork/transport/relay/ready':
      case 'nuvikwork/transport/relay/offer':
      case 'nuvikwork/transport/relay/endpoint-ready':
      // Only a portal sends these.
    }
  }

  /** A later document of the target ends the attempt of the one before. */
  async #connect(message: RelayMessage, listener: RelayListener): Promise<void> {
    const { attemptId = createNonce(), appNonce, hostOrigin } = message;
    const { portalOrigin } = this.#target;
    if (hostOrigin !== portalOrigin || attemptId === this.#association?.attemptId) return;
    const association = { attemptId, relayNonce: createNonce(), appNonce: appNonce! };
    this.#association = association;
    const isCurrent = (): boolean =>
      this.active && this.#association === association && this.current();
    this.#post(relayMessage('ready', association));
    try {
      const port = await listener.openPort();
      if (isCurrent()) {
        this.#post(relayMessage('offer', { ...association, hostOrigin: portalOrigin }), [port]);
      } else port.close();
    } catch {
      // The document learns that there is no host. It may try again.
      if (!isCurrent()) return;
      this.notify('failed');
      this.#association = undefined;
    }
  }

  protected override notify(reason: 'closed' | 'failed' | 'navigation'): void {
    if (this.#association) this.#post(relayMessage('abort', { ...this.#association, reason }));
  }

  protected override detach(): void {
    this.#listener = this.#association = undefined;
  }

  #post(message: RelayMessage, transfer: Transferable[] = []): void {
    this.#target.window.postMessage(message, this.#target.origin, transfer);
  }
}

/** Serves one framed document until it is closed or the document is replaced. */
export class PortalRelayClient {
  readonly #relay: PortalRelay;
  #isClosed = false;

  constructor(target: RelayTarget, isCurrent: () => boolean) {
    this.#relay = new PortalRelay(target, () => {
      try {
        return !this.#isClosed && isCurrent() ? undefined : 'TARGET_INVALID';
      } catch {
        return 'TARGET_INVALID';
      }
    });
  }

  capabilities(): ReturnType<PortalRelay['capabilities']> {
    return this.#relay.capabilities();
  }

  bind(listener: RelayListener): void {
    this.#relay.bind(listener);
  }

  unbind(listener: RelayListener): void {
    this.#relay.unbind(listener);
  }

  close(): void {
    if (this.#isClosed) return;
    this.#isClosed = true;
    void this.#relay.close();
  }
}
