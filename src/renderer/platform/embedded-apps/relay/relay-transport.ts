import { appError } from '#shared/embedded-apps/errors.ts';
import type { AppTransport } from '../transports/app-transport.ts';
import {
  isRelayMessage,
  parseRelayHandshakeMessage,
  type RelayAssociation,
  type RelayEnd,
  relayFailed,
  type RelayMessage,
} from './relay-messages.ts';

export type MessageTarget = Pick<Window, 'addEventListener' | 'removeEventListener'>;
type WindowMessage = MessageEvent<unknown>;

/** The part that both ends of a relayed connection share: its control messages, and an end that happens once. */
export abstract class RelayTransport {
  onerror?: AppTransport['onerror'];
  onclose?: AppTransport['onclose'];
  protected state: 'new' | 'starting' | 'started' | 'closing' | 'closed' = 'new';
  protected startingSynchronously = false;
  protected pending: { resolve: () => void; reject: (error: unknown) => void } | undefined;
  protected localTarget: MessageTarget | undefined;
  #local: MessageTarget | undefined;
  #finishing: Promise<void> | undefined;
  #terminalStep: (() => void) | undefined;
  #isTerminalRequested = false;
  #isTerminalQueued = false;

  /** Listens to `localTarget` in place of the page's own window. */
  constructor(localTarget?: MessageTarget) {
    this.localTarget = localTarget;
  }

  /** Returns whether an event comes from the window and the origin at the other end. */
  protected abstract trusted(event: WindowMessage): boolean;
  protected abstract receive(
    message: RelayMessage,
    ports: readonly MessagePort[],
    event: WindowMessage,
  ): void;

  /** Returns whether the document that this transport serves is still there. */
  protected current(): boolean {
    return true;
  }

  protected ownsControl(_message: Partial<RelayMessage>): boolean {
    return true;
  }

  /** Tells the other end that the transport has finished. */
  protected notify(_reason: RelayEnd): void {}
  /** Gives the channel back. */
  protected release(): void {}
  protected clearCallbacks(): void {}
  protected detach(): void {}

  protected get active(): boolean {
    return this.state === 'starting' || this.state === 'started';
  }

  protected install(): void {
    const local = this.localTarget ?? (globalThis as { window?: Window }).window;
    const isUsable =
      typeof local?.addEventListener === 'function' &&
      typeof local.removeEventListener === 'function';
    if (!isUsable) throw appError('ConfigurationError', 'Window messaging is unavailable');
    this.#local = local;
    local.addEventListener('message', this.#receiveControl);
    if (this.active) local.addEventListener('messageerror', this.#receiveUnreadable);
  }

  readonly #receiveControl = (event: Event): void => {
    const message = event as WindowMessage;
    const { data, ports } = message;
    if (!this.trusted(message) || !this.current()) return;
    if (!isRelayMessage(data) || !this.ownsControl(data as Partial<RelayMessage>)) return;
    if (!this.active) {
      closePorts(ports);
      return;
    }
    try {
      this.receive(parseRelayHandshakeMessage(data, ports)!, ports, message);
    } catch (error) {
      closePorts(ports);
      this.fail(error);
    }
  };

  readonly #receiveUnreadable = (event: Event): void => {
    if (this.trusted(event as WindowMessage) && this.current()) this.fail();
  };

  /** The channel is ready for JSON-RPC. */
  protected started(): void {
    if (!this.active) return;
    this.state = 'started';
    this.pending?.resolve();
    this.pending = undefined;
  }

  protected fail(cause?: unknown): void {
    if (!this.active) return;
    const error = relayFailed(cause);
    const { pending, onerror } = this;
    this.pending = undefined;
    pending?.reject(error);
    const isInsideStart = this.startingSynchronously && pending !== undefined;
    void this.finish('failed', !isInsideStart).catch(() => undefined);
    if (!pending) queueMicrotask(() => onerror?.(error));
  }

  /** Returns whether an abort message concerns the attempt. */
  protected abortMatches(
    { attemptId, relayNonce, appNonce }: RelayMessage,
    association: RelayAssociation | undefined,
  ): boolean {
    if (!association || attemptId !== association.attemptId) return false;
    const isSame = (known: string | undefined, named: string | undefined): boolean =>
      known === undefined || known === named;
    return isSame(association.relayNonce, relayNonce) && isSame(association.appNonce, appNonce);
  }

  /**
   * Ends the transport. `onclose` runs in a step of its own, which a start that fails while it is being called leaves to
   * `close`.
   */
  protected finish(reason: RelayEnd, queueTerminal = true): Promise<void> {
    if (!this.#finishing) {
      this.#finishing = new Promise((resolve, reject) => {
        this.state = 'closing';
        this.pending?.reject(appError('ConnectionClosedError', 'Relay closed during start'));
        this.pending = undefined;
        const failure = this.#cleanUp(reason);
        this.#terminalStep = () => {
          this.state = 'closed';
          const { onclose } = this;
          this.onerror = this.onclose = undefined;
          this.clearCallbacks();
          queueMicrotask(() => onclose?.());
          if (failure) reject(failure.error);
          else resolve();
        };
      });
      // The owner learns of the end by `onclose`, and need not wait here.
      this.#finishing.catch(() => undefined);
      if (this.#isTerminalRequested) this.queueTerminal();
    }
    if (queueTerminal) this.queueTerminal();
    return this.#finishing;
  }

  /** Runs every step, and returns the first failure. */
  #cleanUp(reason: RelayEnd): { error: unknown } | undefined {
    const local = this.#local;
    const steps = [
      () => this.release(),
      () => local?.removeEventListener('message', this.#receiveControl),
      () => local?.removeEventListener('messageerror', this.#receiveUnreadable),
      () => this.notify(reason),
    ];
    let failure: { error: unknown } | undefined;
    for (const step of steps) {
      try {
        step();
      } catch (error) {
        failure ??= { error };
      }
    }
    this.#local = undefined;
    this.detach();
    return failure;
  }

  protected queueTerminal(): void {
    this.#isTerminalRequested = true;
    if (!this.#terminalStep || this.#isTerminalQueued) return;
    this.#isTerminalQueued = true;
    queueMicrotask(this.#terminalStep);
  }

  close(): Promise<void> {
    return this.finish('closed');
  }
}

export function closePorts(ports: readonly MessagePort[]): void {
  for (const port of ports) port.close();
}
