import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { type WebSocket, WebSocketServer } from 'ws';
import { parseJson } from '#shared/json.ts';
import { decodeFrame, encodeFrame } from './frames.ts';

// oxlint-disable-next-line typescript/no-explicit-any -- the stand-in reads what each request should hold
type Fields = Record<string, any>;

interface SentMessage {
  id: string;
  chatId: string;
  replyTo?: string;
  type: string;
  content: Fields;
}

interface Request {
  method: string;
  path: string;
  body: Fields;
  /** The raw body of an upload. */
  text: string;
}

interface Answer {
  status?: number;
  headers?: Record<string, string>;
  body: Fields | Buffer;
}

interface SayOptions {
  from?: string;
  chatId?: string;
  /** A group message reaches the robot only if it mentions it. */
  isGroup?: boolean;
  mentionsBot?: boolean;
  type?: string;
  content?: Fields;
  /** The message that this one answers. */
  replyTo?: string;
}

const ok = (data: Fields = {}): Answer => ({ body: { code: 0, msg: 'success', data } });
const connectionConfig = {
  PingInterval: 120,
  ReconnectCount: -1,
  ReconnectInterval: 0.05,
  ReconnectNonce: 0,
};

/** Stands in for the Feishu platform on this machine. People act through `say` and `press`. */
export class FeishuStandIn {
  readonly appId = 'cli_0123456789abcdef';
  appSecret = 'stand-in-secret';
  origin = '';
  readonly requests: Request[] = [];
  readonly messages: SentMessage[] = [];
  readonly cards = new Map<string, Fields>();
  /** The reactions of the robot, by message. */
  readonly reactions = new Map<string, string>();
  /** The files that people can send, by key. */
  readonly resources = new Map<string, { type: string; content: string }>();
  readonly uploads: string[] = [];
  /** What people have written, by message id. */
  readonly #written = new Map<string, Fields>();
  /** What people were told who pressed a button in vain. */
  readonly toasts: string[] = [];
  /** What the registration service says about a user who scans a code. */
  registration: Fields = { error: 'authorization_pending' };
  /** Replaces the answer to a request. */
  intercept?: (request: Request) => Answer | 'hang up' | 'lose the answer' | undefined;
  readonly #server = createServer((incoming, outgoing) => {
    this.#serve(incoming, outgoing).catch(() => outgoing.destroy());
  });
  readonly #sockets = new WebSocketServer({ server: this.#server });
  readonly #sentKeys = new Map<string, SentMessage>();
  /** The events that no client has acknowledged, by id. */
  readonly #pending = new Map<string, Fields>();
  #lastEvent?: Fields;

  static async start(): Promise<FeishuStandIn> {
    const standIn = new FeishuStandIn();
    standIn.#server.listen(0, '127.0.0.1');
    await once(standIn.#server, 'listening');
    const { port } = standIn.#server.address() as AddressInfo;
    standIn.origin = `http://127.0.0.1:${port}`;
    standIn.#sockets.on('connection', (socket) => standIn.#accept(socket));
    return standIn;
  }

  get connections(): number {
    return this.#sockets.clients.size;
  }

  close(): void {
    this.cut();
    this.#server.close().closeAllConnections();
  }

  cut(): void {
    for (const socket of this.#sockets.clients) socket.terminate();
  }

  /** Delivers a message to the robot and returns its id. Without a connection, it waits for the next one. */
  say(text: string, options: SayOptions = {}): string {
    const { from = 'ou_ann', isGroup = false, mentionsBot = isGroup } = options;
    const messageId = `om_${randomUUID()}`;
    const mention = { key: '@_user_1', id: { open_id: 'ou_bot' }, name: 'Agent' };
    const content = options.content ?? { text: mentionsBot ? `@_user_1 ${text}` : text };
    const { type = 'text', replyTo } = options;
    const body = { content: JSON.stringify(content) };
    this.#written.set(messageId, { msg_type: type, body, sender: { id: from } });
    this.#emit('im.message.receive_v1', {
      sender: { sender_id: { open_id: from }, sender_type: 'user' },
      message: {
        message_id: messageId,
        chat_id: options.chatId ?? (isGroup ? 'oc_group' : `oc_${from}`),
        chat_type: isGroup ? 'group' : 'p2p',
        message_type: type,
        create_time: String(Date.now()),
        ...body,
        ...(replyTo && { parent_id: replyTo, root_id: replyTo }),
        ...(mentionsBot && { mentions: [mention] }),
      },
    });
    return messageId;
  }

  repeat(): void {
    this.#send(this.#lastEvent!);
  }

  /** Presses a button of the newest card that has it. */
  press(userId: string, label: string): void {
    const message = this.messages.findLast(({ content }) => findButton(content, label));
    this.#emit('card.action.trigger', {
      operator: { open_id: userId },
      context: { open_message_id: message!.id, open_chat_id: message!.chatId },
      action: { value: findButton(message!.content, label)!.behaviors[0].value },
    });
  }

  /** Returns what the robot's messages show. */
  shown(): string[] {
    return this.messages
      .filter(({ type }) => type === 'text' || type === 'interactive')
      .map(({ content }) => {
        const card = this.cards.get(content.data?.card_id) ?? content;
        return content.text ?? listTexts(card).join('\n');
      });
  }

  #emit(type: string, event: Fields): void {
    const id = randomUUID();
    this.#lastEvent = { schema: '2.0', header: { event_id: id, event_type: type }, event };
    this.#pending.set(id, this.#lastEvent);
    this.#send(this.#lastEvent);
  }

  #send(event: Fields): void {
    const [socket] = this.#sockets.clients;
    const headers = { type: 'event', message_id: event.header.event_id, sum: '1', seq: '0' };
    socket?.send(encodeFrame({ method: 1, headers, payload: JSON.stringify(event) }));
  }

  #accept(socket: WebSocket): void {
    socket.on('message', (data: Buffer) => {
      const { method, headers, payload } = decodeFrame(data);
      if (method === 0) {
        const answer = JSON.stringify(connectionConfig);
        socket.send(encodeFrame({ method: 0, headers: { type: 'pong' }, payload: answer }));
        // The client's first ping tells that it listens.
        for (const event of this.#pending.values()) this.#send(event);
        return;
      }
      const { code, data: answer } = parseJson(payload) as Fields;
      if (code === 200) this.#pending.delete(headers.message_id!);
      if (!answer) return;
      const { card, toast } = parseJson(Buffer.from(answer, 'base64').toString()) as Fields;
      if (toast) this.toasts.push(toast.content);
      const { context } = this.#lastEvent!.event;
      const message = this.messages.find(({ id }) => id === context?.open_message_id);
      if (card && message) message.content = card.data;
    });
  }

  async #serve(incoming: IncomingMessage, outgoing: ServerResponse): Promise<void> {
    const text = (await buffer(incoming)).toString('latin1');
    const body = (parseJson(Buffer.from(text, 'latin1').toString()) ?? {}) as Fields;
    const { method = '', url: path = '' } = incoming;
    const request = { method, path: path.replace('/open-apis', ''), body, text };
    this.requests.push(request);
    const answer = this.intercept?.(request) ?? this.#answer(request);
    if (answer === 'lose the answer') this.#answer(request);
    if (typeof answer === 'string') {
      outgoing.destroy();
      return;
    }
    const isBinary = Buffer.isBuffer(answer.body);
    outgoing.writeHead(answer.status ?? 200, {
      ...(!isBinary && { 'content-type': 'application/json' }),
      ...answer.headers,
    });
    outgoing.end(isBinary ? answer.body : JSON.stringify(answer.body));
  }

  #answer({ method, path, body, text }: Request): Answer {
    const [, area, , resource = '', id = '', part] = path.split(/[/?]/);
    if (path === '/oauth/v1/app/registration') {
      const action = new URLSearchParams(text).get('action');
      if (action === 'init') return { body: { supported_auth_methods: ['client_secret'] } };
      if (action === 'poll') return { status: 400, body: this.registration };
      const address = `${this.origin}/scan?code=1`;
      return { body: { device_code: 'device', verification_uri_complete: address, interval: 3 } };
    }
    if (path === '/callback/ws/endpoint') {
      if (body.AppSecret !== this.appSecret) return { body: { code: 514, msg: 'wrong secret' } };
      const address = `${this.origin.replace('http', 'ws')}/?device_id=1&service_id=1`;
      return ok({ URL: address, ClientConfig: connectionConfig });
    }
    if (area === 'auth') {
      if (body.app_secret !== this.appSecret) return { body: { code: 10014, msg: 'wrong secret' } };
      return { body: { code: 0, tenant_access_token: `t-${this.appSecret}`, expire: 7200 } };
    }
    if (area === 'bot') return { body: { code: 0, bot: { app_name: 'Agent', open_id: 'ou_bot' } } };
    if (area === 'contact') return ok({ users: [{ name: 'Ann' }] });
    if (area === 'cardkit') return this.#answerCard(path.split('/').slice(3), method, body);
    if (resource === 'chats') return ok({ name: 'Office' });
    if (resource === 'images' || resource === 'files') {
      const name = /filename="([^"]+)"/.exec(text)?.[1] ?? '';
      this.uploads.push(name);
      return ok({ image_key: `img_${name}`, file_key: `file_${name}` });
    }
    if (part === 'resources') {
      const file = this.resources.get(path.split(/[/?]/)[6]!);
      if (!file) return { status: 404, body: {} };
      return { headers: { 'content-type': file.type }, body: Buffer.from(file.content) };
    }
    if (part === 'reactions') {
      if (method === 'POST') this.reactions.set(id, body.reaction_type.emoji_type);
      else this.reactions.delete(id);
      return ok({ reaction_id: 'reaction' });
    }
    if (method === 'GET') return ok({ items: [this.#written.get(id) ?? this.#describe(id)] });
    if (method === 'PATCH') {
      const message = this.messages.find((it) => it.id === id);
      message!.content = parseJson(body.content) as Fields;
      return ok();
    }
    return this.#show(body, part === 'reply' ? id : undefined);
  }

  /** Describes a message of the robot as the platform does to whoever asks for it. */
  #describe(id: string): Fields {
    const { type, content } = this.messages.find((it) => it.id === id)!;
    const body = { content: JSON.stringify(content) };
    return { msg_type: type, body, sender: { id: this.appId, sender_type: 'app' } };
  }

  #show({ receive_id, msg_type, content, uuid }: Fields, replyTo?: string): Answer {
    const known = this.#sentKeys.get(uuid);
    if (known) return ok({ message_id: known.id });
    const message: SentMessage = {
      id: `om_${randomUUID()}`,
      chatId: receive_id ?? 'oc_ou_ann',
      replyTo,
      type: msg_type,
      content: parseJson(content) as Fields,
    };
    this.messages.push(message);
    if (uuid) this.#sentKeys.set(uuid, message);
    return ok({ message_id: message.id });
  }

  #answerCard([, cardId = '', part, elementId]: string[], method: string, body: Fields): Answer {
    if (method === 'POST') {
      const id = randomUUID();
      this.cards.set(id, { ...(parseJson(body.data) as Fields), sequence: 0 });
      return ok({ card_id: id });
    }
    const card = this.cards.get(cardId)!;
    if (body.sequence <= card.sequence) return { body: { code: 300317, msg: 'old sequence' } };
    card.sequence = body.sequence;
    if (part === 'elements') {
      if (!card.config.streaming_mode) return { body: { code: 300309, msg: 'not streaming' } };
      const element = card.body.elements.find((it: Fields) => it.element_id === elementId);
      element.content = body.content;
    } else if (part === 'settings') {
      Object.assign(card.config, (parseJson(body.settings) as Fields).config);
    } else Object.assign(card, parseJson(body.card.data));
    return ok();
  }
}

function listTexts(node: unknown): string[] {
  if (Array.isArray(node)) return node.flatMap(listTexts);
  if (typeof node !== 'object' || node === null) return [];
  const { content, ...others } = node as Fields;
  if (typeof content === 'string') return [content];
  return Object.values(others).flatMap(listTexts);
}

function findButton(node: unknown, label: string): Fields | undefined {
  if (Array.isArray(node)) return node.map((it) => findButton(it, label)).find(Boolean);
  if (typeof node !== 'object' || node === null) return undefined;
  const fields = node as Fields;
  if (fields.tag === 'button' && fields.text.content === label) return fields;
  return findButton(Object.values(fields), label);
}
