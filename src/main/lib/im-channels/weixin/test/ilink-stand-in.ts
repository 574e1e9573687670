import { randomBytes, randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';
import type { WeixinEndpoints } from '../endpoints.ts';
import { decryptAesEcb, encryptAesEcb } from '../ilink/cdn-media.ts';
import { MessageItemType, type OutboundItem } from '../ilink/ilink-records.ts';

interface SentMessage {
  to_user_id: string;
  client_id: string;
  context_token?: string;
  item_list: OutboundItem[];
}

interface Upload {
  filekey: string;
  aeskey: string;
  rawsize: number;
}

type Fields = Record<string, unknown>;

/** Stands in for WeChat's service for bots and its file server. The user writes through `say` and `send`. */
export class IlinkStandIn {
  readonly origin: string;
  readonly token = 'bot-token';
  readonly userId = 'wxid_user_0001@im.wechat';
  readonly contextToken = 'context-1';
  /** The calls, by the last part of their path, with their headers. */
  readonly calls: { name: string; headers: IncomingMessage['headers']; body: Fields }[] = [];
  readonly sent: SentMessage[] = [];
  /** Replaces an endpoint's answer. */
  readonly answers = new Map<string, Fields>();
  /** How often messages are refused with the status 429 and a time to wait. */
  rateLimitedSends = 0;
  confirmsMessages = true;
  /** Whether the file server leaves requests without an answer, and how many there were. */
  holdsDownloads = false;
  heldDownloads = 0;
  readonly files = new Map<string, Buffer>();
  readonly #server: ReturnType<typeof createServer>;
  readonly #uploads = new Map<string, Upload>();
  readonly #messages: Fields[] = [];
  readonly #polls = new Map<ServerResponse, number>();

  private constructor(server: ReturnType<typeof createServer>) {
    this.#server = server;
    this.origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  }

  static async start(): Promise<IlinkStandIn> {
    const server = createServer();
    server.listen(0, '127.0.0.1');
    await once(server, 'listening');
    const standIn = new IlinkStandIn(server);
    server.on('request', (incoming: IncomingMessage, outgoing: ServerResponse) => {
      standIn.#serve(incoming, outgoing).catch(() => outgoing.destroy());
    });
    return standIn;
  }

  get endpoints(): WeixinEndpoints {
    return { apiBaseUrl: this.origin, cdnBaseUrl: `${this.origin}/c2c` };
  }

  get config(): Fields {
    return { enabled: true, baseUrl: this.origin, botToken: this.token };
  }

  /** How many polls wait for news. */
  get waitingPolls(): number {
    return this.#polls.size;
  }

  say(text: string, fields: Fields = {}): Fields {
    return this.send([{ type: MessageItemType.TEXT, text_item: { text } }], fields);
  }

  send(items: Fields[], fields: Fields = {}): Fields {
    const message = {
      message_id: String(7_000_000_000_000_000_001n + BigInt(this.#messages.length)),
      from_user_id: this.userId,
      message_type: 1,
      create_time_ms: Date.now(),
      context_token: this.contextToken,
      item_list: items,
      ...fields,
    };
    this.repeat(message);
    return message;
  }

  /** Delivers a message again, by default the last one. */
  repeat(message = this.#messages.at(-1)!): void {
    this.#messages.push(message);
    for (const [outgoing, position] of this.#polls) this.#answerPoll(outgoing, position);
  }

  /** Puts an enciphered file on the file server and returns the record that messages carry. */
  addFile(content: Buffer): Fields {
    const key = randomBytes(16);
    const reference = randomUUID();
    this.files.set(reference, encryptAesEcb(content, key));
    return { encrypt_query_param: reference, aes_key: key.toString('base64') };
  }

  /** Breaks the waiting polls. */
  cut(): void {
    for (const outgoing of Array.from(this.#polls.keys())) outgoing.destroy();
  }

  /** Returns the texts and the names of the files that the user sees. */
  shown(): string[] {
    return this.sent.flatMap(({ item_list }) =>
      item_list.map(({ text_item, file_item, type }) => {
        const text = (text_item as { text: string } | undefined)?.text;
        return text ?? (file_item as { file_name: string } | undefined)?.file_name ?? `[${type}]`;
      }),
    );
  }

  /** Returns the decrypted content of an uploaded file. */
  readUpload(reference: string): Buffer {
    const upload = this.#uploads.get(reference)!;
    return decryptAesEcb(this.files.get(reference)!, Buffer.from(upload.aeskey, 'hex'));
  }

  async close(): Promise<void> {
    this.#server.closeAllConnections();
    await new Promise((resolve) => this.#server.close(resolve));
  }

  async #serve(incoming: IncomingMessage, outgoing: ServerResponse): Promise<void> {
    const url = new URL(incoming.url!, this.origin);
    const content = await buffer(incoming);
    if (url.pathname.startsWith('/c2c/')) {
      this.#serveFile(url, content, outgoing);
      return;
    }
    const name = url.pathname.split('/').at(-1)!;
    const body = (content.length > 0 ? JSON.parse(content.toString()) : {}) as Fields;
    this.calls.push({ name, headers: incoming.headers, body });
    const refusal = this.answers.get(name);
    if (refusal) return answer(outgoing, refusal);
    switch (name) {
      case 'getupdates': {
        const position = Number(body.get_updates_buf || 0);
        this.#polls.set(outgoing, position);
        outgoing.on('close', () => this.#polls.delete(outgoing));
        this.#answerPoll(outgoing, position);
        return;
      }
      case 'sendmessage':
        return this.#takeMessage(body.msg as SentMessage, outgoing);
      case 'getuploadurl': {
        const upload = body as unknown as Upload;
        this.#uploads.set(upload.filekey, upload);
        return answer(outgoing, { ret: 0, upload_param: upload.filekey });
      }
      case 'getconfig':
        return answer(outgoing, { ret: 0, typing_ticket: `ticket-${String(body.context_token)}` });
      default:
        return answer(outgoing, { ret: 0 });
    }
  }

  /** The position is the number of messages that the client has. */
  #answerPoll(outgoing: ServerResponse, position: number): void {
    const msgs = this.#messages.slice(position);
    if (msgs.length === 0) return;
    this.#polls.delete(outgoing);
    const cursor = String(this.#messages.length);
    // The service writes ids as numbers that are too large for JavaScript.
    const text = JSON.stringify({ ret: 0, msgs, get_updates_buf: cursor });
    outgoing.end(text.replaceAll(/"message_id":"(\d+)"/g, '"message_id":$1'));
  }

  #takeMessage(message: SentMessage, outgoing: ServerResponse): void {
    if (this.rateLimitedSends > 0) {
      this.rateLimitedSends--;
      outgoing.writeHead(429, { 'retry-after': '1' }).end();
      return;
    }
    const known = this.sent.some(({ client_id }) => client_id === message.client_id);
    if (!known) this.sent.push(message);
    answer(outgoing, { ret: 0, ...(this.confirmsMessages && { message_id: randomUUID() }) });
  }

  #serveFile(url: URL, content: Buffer, outgoing: ServerResponse): void {
    if (this.holdsDownloads) {
      this.heldDownloads++;
      return;
    }
    const reference = url.searchParams.get('encrypted_query_param')!;
    if (url.pathname.endsWith('/upload')) {
      this.files.set(reference, content);
      outgoing.writeHead(200, { 'x-encrypted-param': reference }).end();
      return;
    }
    const file = this.files.get(reference);
    if (file) outgoing.end(file);
    else outgoing.writeHead(404, 'Not Found').end('no such file');
  }
}

function answer(outgoing: ServerResponse, body: Fields): void {
  outgoing.setHeader('content-type', 'application/json');
  outgoing.end(JSON.stringify(body));
}
