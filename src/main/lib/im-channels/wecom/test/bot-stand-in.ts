import { createCipheriv, randomBytes, randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { type WebSocket, WebSocketServer } from 'ws';

type Fields = Record<string, unknown>;

interface Frame {
  cmd?: string;
  headers: { req_id: string };
  body?: Fields;
}

interface Shown {
  id: string;
  text: string;
  isFinished: boolean;
}

/** Stands in for WeCom's long connection for bots and its file server. The user writes through `say` and `send`. */
export class WecomBotStandIn {
  readonly origin: string;
  readonly botId = 'bot-0001';
  readonly secret = 'bot-secret';
  readonly userId = 'zhangsan';
  readonly frames: Frame[] = [];
  /** The codes with which the next messages of the bot are refused. */
  readonly refusals: number[] = [];
  refusesAll = false;
  /** Whether WeCom still updates the streams of messages. */
  acceptsStreams = true;
  /** Whether the connection breaks before the end of the next stream is confirmed. */
  losesNextEnd = false;
  readonly files: string[] = [];
  readonly #server: Server;
  readonly #sockets = new Set<WebSocket>();
  readonly #shown: Shown[] = [];
  readonly #uploads = new Map<string, string>();
  readonly #downloads = new Map<string, { content: Buffer; name?: string }>();
  /** The messages that wait for a connection. */
  #waiting: Frame[] = [];
  #last: Frame | undefined;

  private constructor(server: Server) {
    this.#server = server;
    this.origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  }

  static async start(): Promise<WecomBotStandIn> {
    const server = createServer((incoming, outgoing) => {
      const file = standIn.#downloads.get(incoming.url!.slice(1));
      if (file?.name) {
        outgoing.setHeader('content-disposition', `attachment; filename="${file.name}"`);
      }
      outgoing.writeHead(file ? 200 : 404).end(file?.content);
    });
    server.listen(0, '127.0.0.1');
    await once(server, 'listening');
    const standIn = new WecomBotStandIn(server);
    new WebSocketServer({ server }).on('connection', (socket) => {
      socket.on('message', (data) => {
        standIn.#receive(socket, JSON.parse((data as Buffer).toString()) as Frame);
      });
      socket.on('close', () => standIn.#sockets.delete(socket));
    });
    return standIn;
  }

  get config(): Fields {
    const { botId, secret, origin } = this;
    return { enabled: true, botId, secret, wsUrl: origin.replace('http', 'ws') };
  }

  /** The open connections of bots that have signed in. */
  get connections(): number {
    return this.#sockets.size;
  }

  /** Returns the texts of the bot's messages. */
  get shown(): string[] {
    return this.#shown.map(({ text }) => text);
  }

  get openStreams(): string[] {
    return this.#shown.filter(({ isFinished }) => !isFinished).map(({ text }) => text);
  }

  say(content: string, fields: Fields = {}): Fields {
    return this.send({ msgtype: 'text', text: { content }, ...fields });
  }

  send(fields: Fields): Fields {
    const body = {
      msgid: randomUUID(),
      aibotid: this.botId,
      chattype: 'single',
      from: { userid: this.userId },
      create_time: Math.floor(Date.now() / 1000),
      ...fields,
    };
    this.#deliver({ cmd: 'aibot_msg_callback', headers: { req_id: randomUUID() }, body });
    return body;
  }

  repeat(): void {
    this.#deliver(this.#last!);
  }

  sendEvent(eventtype: string, fields: Fields = {}): void {
    const from = { userid: this.userId };
    const body = { msgid: randomUUID(), msgtype: 'event', from, event: { eventtype }, ...fields };
    this.#deliver({ cmd: 'aibot_event_callback', headers: { req_id: randomUUID() }, body });
  }

  /** Offers an enciphered file and returns the record that messages carry. */
  addFile(content: Buffer, name?: string): Fields {
    const key = randomBytes(32);
    const cipher = createCipheriv('aes-256-cbc', key, key.subarray(0, 16)).setAutoPadding(false);
    const padding = 32 - (content.length % 32);
    const padded = Buffer.concat([content, Buffer.alloc(padding, padding)]);
    const id = randomUUID();
    this.#downloads.set(id, {
      content: Buffer.concat([cipher.update(padded), cipher.final()]),
      name,
    });
    return { url: `${this.origin}/${id}`, aeskey: key.toString('base64') };
  }

  cut(): void {
    for (const socket of this.#sockets) socket.terminate();
    this.#sockets.clear();
  }

  async close(): Promise<void> {
    this.cut();
    this.#server.closeAllConnections();
    await new Promise((resolve) => this.#server.close(resolve));
  }

  #deliver(frame: Frame): void {
    this.#last = frame;
    const [socket] = this.#sockets;
    if (socket) socket.send(JSON.stringify(frame));
    else this.#waiting.push(frame);
  }

  #receive(socket: WebSocket, frame: Frame): void {
    this.frames.push(frame);
    const { cmd, headers, body = {} } = frame;
    const answer = (errcode: number, result?: Fields): void => {
      const errmsg = errcode ? `refused with ${errcode}` : 'ok';
      socket.send(JSON.stringify({ headers, errcode, errmsg, body: result }));
    };
    if (cmd === 'aibot_subscribe') {
      const isKnown = body.bot_id === this.botId && body.secret === this.secret;
      answer(isKnown ? 0 : 853_000);
      if (!isKnown) return;
      this.#sockets.add(socket);
      const waiting = this.#waiting;
      this.#waiting = [];
      for (const message of waiting) socket.send(JSON.stringify(message));
      return;
    }
    if (cmd === 'ping') return answer(0);
    const refusal = this.refusesAll ? 40_058 : this.refusals.shift();
    if (refusal) return answer(refusal);
    switch (cmd ?? '') {
      case 'aibot_respond_msg': {
        const stream = body.stream as Fields;
        const code = this.#updateStream(stream);
        if (!this.losesNextEnd || !stream.finish) return answer(code);
        this.losesNextEnd = false;
        return this.cut();
      }
      case 'aibot_upload_media_init':
        this.#uploads.set(headers.req_id, String(body.filename));
        return answer(0, { upload_id: headers.req_id });
      case 'aibot_upload_media_finish':
        return answer(0, { media_id: body.upload_id, type: 'file', created_at: 0 });
      case 'aibot_send_msg':
        this.#show(headers.req_id, body);
        return answer(0);
      default:
        return answer(0);
    }
  }

  #updateStream({ id, content, finish }: Fields): number {
    const known = this.#shown.find((message) => message.id === id);
    if (!this.acceptsStreams || known?.isFinished) return 846_608;
    const message = { id: String(id), text: String(content), isFinished: finish === true };
    if (known) Object.assign(known, message);
    else this.#shown.push(message);
    return 0;
  }

  #show(id: string, { msgtype, ...body }: Fields): void {
    const { content = '', media_id: mediaId } = body[String(msgtype)] as Record<string, string>;
    if (mediaId) this.files.push(this.#uploads.get(mediaId)!);
    else this.#shown.push({ id, text: content, isFinished: true });
  }
}
