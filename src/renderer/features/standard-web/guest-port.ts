import type { JSONRPCMessage } from '@modelcontextprotocol/client';
import type { AppTransport } from '#renderer/platform/embedded-apps/transports/app-transport.ts';
import { ValidatedTransport } from '#renderer/platform/embedded-apps/transports/validated-transport.ts';
import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import type { StandardWebGuestName } from '#shared/standard-web/opening.ts';

interface Options {
  readonly procedures: Pick<RpcApi['standardWeb'], 'port' | 'post'>;
  readonly name: StandardWebGuestName;
  /** The document has spoken for the first time. */
  readonly onOpened: () => void;
  readonly report: (error: unknown) => void;
}

/** The line to a guest's document. It runs through the main process, because guests have a browser of their own. */
export class GuestPort {
  readonly #options: Options;
  readonly #backlog: unknown[] = [];
  readonly #subscription: { unsubscribe: () => void };
  #deliver: ((message: unknown) => void) | undefined;
  #sending: Promise<unknown> = Promise.resolve();
  #isOpened = false;
  #isClosed = false;

  constructor(options: Options) {
    this.#options = options;
    this.#subscription = options.procedures.port.subscribe(options.name, {
      onData: (message) => this.#receive(message),
      onError: options.report,
    });
  }

  #receive(message: unknown): void {
    if (this.#isClosed) return;
    if (this.#deliver) this.#deliver(message);
    else this.#backlog.push(message);
    if (this.#isOpened) return;
    this.#isOpened = true;
    this.#options.onOpened();
  }

  /** Returns the transport, which begins with what the document has said so far. */
  openTransport(): AppTransport {
    const transport: ValidatedTransport = new ValidatedTransport({
      start: (deliver) => {
        this.#deliver = deliver;
        for (const message of this.#backlog.splice(0)) deliver(message);
      },
      send: (message) => this.#send(message, transport),
      stop: () => this.close(),
    });
    return transport;
  }

  /** Each message waits for the one before, since calls may overtake each other. */
  #send(message: JSONRPCMessage, transport: AppTransport): void {
    const { procedures, name, report } = this.#options;
    this.#sending = this.#sending
      .then(() => (this.#isClosed ? undefined : procedures.post.mutate({ ...name, message })))
      .catch((error: unknown) => {
        // The document has gone, and the main process will report the next one.
        if (!this.#isClosed) report(error);
        return transport.close();
      });
  }

  close(): void {
    this.#isClosed = true;
    this.#deliver = undefined;
    this.#subscription.unsubscribe();
  }
}
