import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { CodedError, errorCode, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { Channel } from '#shared/rpc/channel.ts';
import type { Ipc, Sender } from '../api.ts';
import type { WireError } from '../page/bridge.ts';
import type { Codec } from '../page/codec.ts';
import type { PageDocument } from './page-document.ts';

type Handler = (from: Sender, ...args: unknown[]) => unknown;
type Answer = { result: unknown } | { error: WireError };
type Accept = (channel: Channel, from: Sender) => void;

/** Routes messages from documents to the application's handlers, and replies back. */
export class IpcHub implements Ipc {
  readonly #codec: Codec;
  readonly #log: CategoryLogger;
  readonly #documents: () => PageDocument[];
  readonly #handlers = new Map<string, Handler>();
  readonly #syncHandlers = new Map<string, Handler>();
  readonly #listeners = new Map<string, Emitter<{ from: Sender; args: unknown[] }>>();
  readonly #accepts = new Map<string, Accept>();
  readonly #channels = new WeakMap<PageDocument, Map<string, Emitter<unknown>>>();

  constructor(parts: { codec: Codec; log: CategoryLogger; documents: () => PageDocument[] }) {
    this.#codec = parts.codec;
    this.#log = parts.log;
    this.#documents = parts.documents;
  }

  handle(channel: string, handler: Handler): Dispose {
    return register(this.#handlers, channel, handler);
  }

  handleSync(channel: string, handler: Handler): Dispose {
    return register(this.#syncHandlers, channel, handler);
  }

  acceptChannels(name: string, accept: Accept): Dispose {
    return register(this.#accepts, name, accept);
  }

  on(channel: string, listener: (from: Sender, ...args: unknown[]) => void): Dispose {
    let emitter = this.#listeners.get(channel);
    if (!emitter) {
      emitter = new Emitter((error) => this.#reportFault(channel, error));
      this.#listeners.set(channel, emitter);
    }
    return emitter.on(({ from, args }) => listener(from, ...args));
  }

  broadcast(channel: string, ...args: unknown[]): void {
    const frame = this.#codec.encode(['send', channel, ...args]);
    for (const document of this.#documents()) document.post(frame);
  }

  send(document: PageDocument, channel: string, ...args: unknown[]): void {
    document.post(this.#codec.encode(['send', channel, ...args]));
  }

  /** Dispatches one frame. Throws if it is malformed. */
  receive(document: PageDocument, frame: string | Uint8Array): void {
    const message = this.#codec.decode(frame);
    if (!Array.isArray(message)) throw new TypeError('The message is no list');
    const [kind, ...rest] = message as unknown[];
    if (kind === 'invoke' && typeof rest[0] === 'number' && typeof rest[1] === 'string') {
      void this.#answer(document, rest[0], rest[1], rest.slice(2));
    } else if (kind === 'send' && typeof rest[0] === 'string') {
      this.#listeners.get(rest[0])?.emit({ from: document, args: rest.slice(1) });
    } else if (kind === 'channel' && typeof rest[0] === 'string') {
      this.#openChannel(document, rest[0])?.emit(rest[1]);
    } else {
      throw new TypeError('The message has no known form');
    }
  }

  /**
   * Returns the reply to a synchronous request. Throws for a malformed frame; a handler's error becomes the
   * reply.
   */
  answerSync(document: PageDocument, frame: string): Promise<string> {
    const [channel, ...args] = this.#codec.decode(frame) as [string, ...unknown[]];
    return this.#respond(this.#syncHandlers, document, channel, args, (answer) => {
      const encoded = this.#codec.encode(answer);
      if (typeof encoded === 'string') return encoded;
      throw new CodedError('SYNC_ANSWER_HAS_BYTES');
    });
  }

  async #answer(document: PageDocument, id: number, channel: string, args: unknown[]) {
    const frame = await this.#respond(this.#handlers, document, channel, args, (answer) =>
      this.#codec.encode(['answer', id, answer]),
    );
    document.post(frame);
  }

  async #respond<Frame>(
    handlers: Map<string, Handler>,
    document: PageDocument,
    channel: string,
    args: unknown[],
    encode: (answer: Answer) => Frame,
  ): Promise<Frame> {
    try {
      const handler = handlers.get(channel);
      if (!handler) throw new CodedError('NO_HANDLER', { details: { kind: 'ipc', channel } });
      return encode({ result: await handler(document, ...args) });
    } catch (error) {
      return encode({ error: describe(error) });
    }
  }

  #openChannel(document: PageDocument, name: string): Emitter<unknown> | undefined {
    let channels = this.#channels.get(document);
    if (!channels) this.#channels.set(document, (channels = new Map()));
    const open = channels.get(name);
    if (open) return open;
    const accept = this.#accepts.get(name);
    if (!accept) {
      this.#log.warn('A page speaks on a channel that nobody takes', { name });
      return undefined;
    }
    const messages = new Emitter<unknown>((error) => this.#reportFault(name, error));
    channels.set(name, messages);
    const channel: Channel = {
      post: (message) => document.post(this.#codec.encode(['channel', name, message])),
      listen(onMessage, onClose) {
        const stop = messages.on(onMessage);
        const stopClose = onClose && document.onClosed(onClose);
        return () => {
          stop();
          stopClose?.();
        };
      },
    };
    try {
      accept(channel, document);
    } catch (error) {
      this.#reportFault(name, error);
    }
    return messages;
  }

  #reportFault(channel: string, error: unknown): void {
    this.#log.error('A message handler failed', { channel, error: errorMessage(error) });
  }
}

/** Serialises an error for a page, without its stack. */
function describe(error: unknown): WireError {
  const details = error instanceof CodedError ? error.trpcDetails : undefined;
  return { message: errorMessage(error), code: errorCode(error), trpcDetails: details };
}

function register<Entry>(entries: Map<string, Entry>, name: string, entry: Entry): Dispose {
  if (entries.has(name)) throw new CodedError('CHANNEL_TAKEN', { details: { kind: 'ipc', name } });
  entries.set(name, entry);
  return () => {
    if (entries.get(name) === entry) entries.delete(name);
  };
}
