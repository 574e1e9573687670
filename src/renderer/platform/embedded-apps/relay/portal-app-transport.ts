import { createNonce } from '#shared/embedded-apps/protocol.ts';
import { type RelayAssociation, type RelayMessage, relayMessage } from './relay-messages.ts';
import { PortalTransport } from './portal-transport.ts';
import type { MessageTarget } from './relay-transport.ts';

interface Options {
  /** The page that frames this document. */
  portal: Window;
  portalOrigin: string;
  local?: MessageTarget;
  /** The association is complete once the portal has handed over the port. */
  onConnected?: (association: Required<RelayAssociation>) => void;
}

/**
 * Connects a framed document through the page around it. The document asks with "probe" until the portal is "available",
 * says that it is ready, and gets the port with the "offer".
 */
export class PortalAppTransport extends PortalTransport {
  readonly #options: Options;
  readonly #appNonce = createNonce();

  constructor(options: Options) {
    super(options.portal, options.portalOrigin, options.local);
    this.#options = options;
  }

  protected override initialize(): void {
    this.association = { attemptId: createNonce() };
  }

  protected override prepare(): void {
    this.post(relayMessage('probe', this.association));
  }

  protected override ownsControl({ attemptId }: Partial<RelayMessage>): boolean {
    return attemptId === undefined || attemptId === this.association?.attemptId;
  }

  protected override receive(message: RelayMessage, ports: readonly MessagePort[]): void {
    const { attemptId, relayNonce } = this.association!;
    const appNonce = this.#appNonce;
    const names = { attemptId, relayNonce: message.relayNonce, appNonce };
    switch (message.type) {
      case 'nuvikwork/transport/relay/available': {
        const hostOrigin = this.#options.portalOrigin;
        // A portal that loads again later speaks to the next document.
        if (!this.portReceiving) {
          this.post(relayMessage('app-ready', { attemptId, appNonce, hostOrigin }));
        }
        break;
      }
      case 'nuvikwork/transport/relay/ready':
        if (relayNonce === undefined && message.appNonce === appNonce) this.association = names;
        break;
      case 'nuvikwork/transport/relay/offer':
        if (this.portReceiving || !this.#isOwn(message)) {
          super.receive(message, ports);
          break;
        }
        this.accept(ports[0]!);
        this.portReceiving = true;
        this.post(relayMessage('connected', names));
        break;
      case 'nuvikwork/transport/relay/endpoint-ready':
        if (!this.portReceiving || this.state !== 'starting' || !this.#isOwn(message)) break;
        this.started();
        this.#options.onConnected?.(this.association as Required<RelayAssociation>);
        break;
      case 'nuvikwork/transport/relay/abort':
      case 'nuvikwork/transport/relay/probe':
      case 'nuvikwork/transport/relay/app-ready':
      case 'nuvikwork/transport/relay/connected':
        super.receive(message, ports);
    }
  }

  #isOwn({ relayNonce, appNonce }: RelayMessage): boolean {
    const known = this.association;
    return (
      known?.relayNonce !== undefined &&
      relayNonce === known.relayNonce &&
      appNonce === known.appNonce
    );
  }
}
