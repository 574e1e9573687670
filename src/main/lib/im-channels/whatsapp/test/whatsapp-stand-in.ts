import { EventEmitter } from 'node:events';
import type {
  ConnectOptions,
  Credentials,
  MessageContent,
  SocketEvents,
  WhatsAppLibrary,
  WhatsAppMessage,
  WhatsAppSocket,
} from '../library/whatsapp-library.ts';

interface SentMessage {
  jid: string;
  id: string;
  content: Record<string, unknown>;
}

/** Returns an error of the client with the status code by which it tells them apart. */
export function clientError(statusCode: number, message = 'Stream Errored'): Error {
  return Object.assign(new Error(message), { output: { statusCode } });
}

/**
 * Stands in for WhatsApp and its client: a scripted socket for each connection. The user writes with `say`, and reads
 * what `shown` returns.
 */
export class WhatsAppStandIn {
  readonly phoneJid = '4915199999@s.whatsapp.net';
  readonly lidJid = '777000@lid';
  readonly userJid = '4915112345@s.whatsapp.net';
  /** Every connection that the client opened, the latest one last. */
  readonly sockets: FakeSocket[] = [];
  readonly sent: SentMessage[] = [];
  /** Called before a message is accepted. It can throw, or return a code with which WhatsApp refuses the message. */
  onSend: (message: SentMessage) => string | undefined | void = () => {};
  /** Whether new connections open by themselves, as they do for a linked account. */
  isLinked = true;
  media: unknown = Buffer.from('file');
  readonly #undelivered: WhatsAppMessage[] = [];
  #last: WhatsAppMessage | undefined;
  #count = 0;

  readonly library: WhatsAppLibrary = {
    connect: (options) => {
      const socket = new FakeSocket(this, options);
      this.sockets.push(socket);
      if (this.isLinked) setImmediate(() => socket.open());
      return socket;
    },
    initAuthCreds: () => ({ noiseKey: Buffer.from('key') }),
    BufferJSON: {
      replacer: (_key, value) => value,
      reviver: (_key, value) =>
        typeof value === 'object' && value !== null && 'type' in value && value.type === 'Buffer'
          ? Buffer.from((value as unknown as { data: number[] }).data)
          : value,
    },
    createAppStateSyncKey: (value) => ({ record: value }),
    downloadMediaMessage: async () => {
      if (this.media instanceof Error) throw this.media;
      return this.media;
    },
    getMessageContentType: (message) =>
      Object.keys(message ?? {}).find(
        (name) => name === 'conversation' || name.endsWith('Message'),
      ),
  };

  /** The credentials of the linked account. */
  get creds(): Credentials {
    return { me: { id: this.phoneJid.replace('@', ':3@'), lid: this.lidJid } };
  }

  get socket(): FakeSocket {
    return this.sockets.at(-1)!;
  }

  get openSockets(): FakeSocket[] {
    return this.sockets.filter(({ isOpen }) => isOpen);
  }

  say(text: string, fields: Partial<WhatsAppMessage> = {}): WhatsAppMessage {
    return this.write({ conversation: text }, fields);
  }

  write(message: MessageContent, { key, ...fields }: Partial<WhatsAppMessage> = {}) {
    this.#count += 1;
    const written: WhatsAppMessage = {
      key: { id: `IN-${this.#count}`, remoteJid: this.userJid, fromMe: false, ...key },
      message,
      pushName: 'Ann',
      messageTimestamp: 1_800_000_000 + this.#count,
      ...fields,
    };
    this.#last = written;
    this.deliver(written);
    return written;
  }

  repeat(): void {
    this.deliver(this.#last!);
  }

  /** Keeps the message for the next connection if there is none. */
  deliver(...messages: WhatsAppMessage[]): void {
    const [socket] = this.openSockets;
    if (socket) socket.emit('messages.upsert', { messages });
    else this.#undelivered.push(...messages);
  }

  deliverKept(): void {
    if (this.#undelivered.length > 0) this.deliver(...this.#undelivered.splice(0));
  }

  /** Returns the texts and the names of the files that the user sees. */
  shown(): string[] {
    const messages = new Map(this.sent.map((message) => [message.id, message]));
    return Array.from(messages.values(), ({ content }) => {
      const file = Object.keys(content).find((name) => Buffer.isBuffer(content[name]));
      return (content.text ?? content.fileName ?? `[${file}]`) as string;
    });
  }
}

class FakeSocket implements WhatsAppSocket {
  readonly options: ConnectOptions;
  readonly user: { id?: string; lid?: string };
  readonly signalRepository = {
    jidToSignalProtocolAddress: (jid: string) => {
      const [, user, device, server] = /^(\d+):(\d+)@(.+)$/.exec(jid)!;
      return `${user}${server === 'lid' ? '_1' : ''}.${device}`;
    },
  };
  readonly presences: string[] = [];
  isOpen = false;
  loggedOut = false;
  readonly #emitter = new EventEmitter();
  readonly #world: WhatsAppStandIn;

  constructor(world: WhatsAppStandIn, options: ConnectOptions) {
    this.#world = world;
    this.options = options;
    this.user = options.auth.creds.me ?? {};
  }

  readonly ev: WhatsAppSocket['ev'] = {
    on: (event, listener) => void this.#emitter.on(event, listener),
  };

  emit<Name extends keyof SocketEvents>(event: Name, data: SocketEvents[Name]): void {
    this.#emitter.emit(event, data);
  }

  open(): void {
    this.isOpen = true;
    Object.assign(this.user, this.options.auth.creds.me);
    this.emit('connection.update', { connection: 'open' });
    this.#world.deliverKept();
  }

  /** The phone has scanned the code. */
  pair(): void {
    Object.assign(this.options.auth.creds, this.#world.creds);
    this.emit('creds.update', {});
    this.close(clientError(515, 'Stream Errored (restart required)'));
  }

  close(error?: Error): void {
    this.isOpen = false;
    this.emit('connection.update', { connection: 'close', lastDisconnect: { error } });
  }

  end(error: Error | undefined): void | Promise<void> {
    if (this.isOpen) this.close(error);
  }

  async logout(): Promise<void> {
    this.loggedOut = true;
  }

  async sendMessage(
    jid: string,
    content: Record<string, unknown>,
    { messageId: id = 'generated' } = {},
  ): Promise<WhatsAppMessage> {
    if (!this.isOpen) throw clientError(428, 'Connection Closed');
    const message = { jid, id, content };
    const refusal = this.#world.onSend(message);
    const key = { id, remoteJid: jid, fromMe: true };
    if (refusal === undefined) this.#world.sent.push(message);
    const update = refusal ? { status: 0, messageStubParameters: [refusal] } : { status: 3 };
    setImmediate(() => this.emit('messages.update', [{ key, update }]));
    return { key, message: { conversation: String(content.text) } };
  }

  async groupMetadata(id: string): Promise<{ id: string; subject: string }> {
    return { id, subject: 'Book club' };
  }

  async updateMediaMessage(message: WhatsAppMessage): Promise<WhatsAppMessage> {
    return message;
  }

  async sendPresenceUpdate(state: string, jid: string): Promise<void> {
    this.presences.push(`${state} ${jid}`);
  }
}
