import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { type WebSocket, WebSocketServer } from 'ws';
import { parseJson } from '#shared/json.ts';
import { cardCallbackTopic, robotMessageTopic } from '../connection/open-connection.ts';
import { endpointsAt, type TambloEndpoints } from '../api/endpoints.ts';
import { answerDrive, isOpenDrivePath } from './drive-stand-in.ts';

// oxlint-disable-next-line typescript/no-explicit-any -- the stand-in reads what each request should hold
type Body = any;

export interface StandInRequest {
  method: string;
  path: string;
  query: URLSearchParams;
  headers: IncomingMessage['headers'];
  body: Body;
}

export interface Answer {
  status?: number;
  headers?: Record<string, string>;
  body?: unknown;
}

/** A message of the robot, as its reader sees it. */
export interface ShownMessage {
  id: string;
  kind: 'markdown' | 'card' | 'image' | 'file' | 'voice';
  /** The user or the group. */
  to: string;
  text: string;
  /** Whether a card still shows that it grows. */
  isGrowing?: boolean;
  variables?: Record<string, string>;
}

interface Speaker {
  senderId: string;
  senderStaffId?: string;
  senderNick: string;
}

const speakers: Record<string, Speaker> = {
  ann: { senderId: '$:ann', senderStaffId: 'staff-ann', senderNick: 'Ann' },
  bob: { senderId: '$:bob', senderStaffId: 'staff-bob', senderNick: 'Bob' },
};

/** Stands in for the Tamblo platform: its event stream, its two APIs, its Drive and its registration service. */
export class TambloStandIn {
  readonly clientId = 'app-1';
  readonly clientSecret = 'app-secret';
  readonly requests: StandInRequest[] = [];
  readonly messages: ShownMessage[] = [];
  /** The uploaded files by the reference that messages name. */
  readonly uploads = new Map<string, { name: string; content: string }>();
  readonly driveFiles: { name: string; content: string }[] = [];
  /** The acknowledgements of the client, by the ids of the events. */
  readonly acknowledged = new Map<string, number>();
  readonly registration: { answer: Record<string, unknown> } = {
    answer: { errcode: 1, error: 'authorization_pending' },
  };
  /** Answers a request in place of the platform. */
  intercept: ((request: StandInRequest) => Answer | undefined) | undefined;
  corpId = 'corp-harbour';
  readonly #server = createServer();
  readonly #sockets = new WebSocketServer({ noServer: true });
  readonly #tickets = new Set<string>();
  readonly #waiting: string[] = [];
  #last = '';

  static async start(): Promise<TambloStandIn> {
    const standIn = new TambloStandIn();
    await standIn.#listen();
    return standIn;
  }

  get origin(): string {
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`;
  }

  get endpoints(): TambloEndpoints {
    return endpointsAt(this.origin);
  }

  get config(): Record<string, unknown> {
    const { clientId, clientSecret, endpoints } = this;
    return { enabled: true, clientId, clientSecret, accessPolicy: 'open', endpoints };
  }

  get connections(): number {
    return this.#sockets.clients.size;
  }

  /** Writes to the robot and returns the id of the message. */
  say(text: string, options: { from?: string; group?: string; message?: object } = {}): string {
    const { from = 'ann', group, message } = options;
    const msgId = randomUUID();
    this.#deliver(robotMessageTopic, {
      msgId,
      msgtype: 'text',
      text: { content: text },
      createAt: Date.now(),
      conversationId: group ?? `chat-${from}`,
      conversationType: group ? '2' : '1',
      conversationTitle: group,
      robotCode: this.clientId,
      sessionWebhook: `${this.origin}/webhook?session=${group ?? from}`,
      sessionWebhookExpiredTime: Date.now() + 60 * 60_000,
      ...speakers[from],
      ...message,
    });
    return msgId;
  }

  /** Delivers the last event again. */
  repeat(): void {
    this.#send(this.#last);
  }

  press(cardId: string, action: string, from = 'ann'): void {
    this.#deliver(cardCallbackTopic, {
      type: 'actionCallback',
      outTrackId: cardId,
      userId: speakers[from]?.senderStaffId,
      content: JSON.stringify({ cardPrivateData: { params: { action } } }),
    });
  }

  cut(): void {
    for (const socket of this.#sockets.clients) socket.terminate();
  }

  /** Returns the texts of the messages and cards that are not empty. */
  shown(): string[] {
    return this.messages.map(({ text }) => text).filter(Boolean);
  }

  listRequests(path: string): StandInRequest[] {
    return this.requests.filter((request) => request.path === path);
  }

  async close(): Promise<void> {
    this.cut();
    this.#server.closeAllConnections();
    await new Promise((resolve) => this.#server.close(resolve));
  }

  async #listen(): Promise<void> {
    this.#server.on('request', (incoming, outgoing) => {
      this.#answer(incoming).then(
        ({ status = 200, headers, body = {} }) => {
          outgoing.writeHead(status, { 'Content-Type': 'application/json', ...headers });
          outgoing.end(Buffer.isBuffer(body) ? body : JSON.stringify(body));
        },
        () => outgoing.destroy(),
      );
    });
    this.#server.on('upgrade', (incoming, socket, head) => {
      const ticket = new URL(incoming.url ?? '', this.origin).searchParams.get('ticket') ?? '';
      if (!this.#tickets.delete(ticket)) {
        socket.end('HTTP/1.1 401 Unauthorized\r\n\r\n');
        return;
      }
      this.#sockets.handleUpgrade(incoming, socket, head, (client) => this.#accept(client));
    });
    this.#server.listen(0, '127.0.0.1');
    await once(this.#server, 'listening');
  }

  #accept(client: WebSocket): void {
    client.on('message', (data: Buffer) => {
      const { code, headers } = parseJson(data.toString()) as Body;
      this.acknowledged.set(headers.messageId, code);
    });
    for (const frame of this.#waiting.splice(0)) client.send(frame);
  }

  #deliver(topic: string, data: object): void {
    const headers = { topic, messageId: randomUUID(), contentType: 'application/json' };
    this.#last = JSON.stringify({ type: 'CALLBACK', headers, data: JSON.stringify(data) });
    this.#send(this.#last);
  }

  #send(frame: string): void {
    const [client] = this.#sockets.clients;
    if (client?.readyState === client?.OPEN && client) client.send(frame);
    else this.#waiting.push(frame);
  }

  async #answer(incoming: IncomingMessage): Promise<Answer> {
    const url = new URL(incoming.url ?? '', this.origin);
    const content = await buffer(incoming);
    const text = content.toString();
    const request: StandInRequest = {
      method: incoming.method ?? '',
      path: url.pathname,
      query: url.searchParams,
      headers: incoming.headers,
      body: parseJson(text) ?? text,
    };
    this.requests.push(request);
    return this.intercept?.(request) ?? this.#route(request);
  }

  #route(request: StandInRequest): Answer {
    const { path, body, query } = request;
    const isAuthorized = request.headers['x-ovra-tamblo-access-token'] === 'open-token';
    switch (path) {
      case '/v1.0/oauth2/accessToken':
        return body.appSecret === this.clientSecret
          ? { body: { accessToken: 'open-token', expireIn: 7200 } }
          : { status: 401 };
      case `/v1.0/oauth2/${this.corpId}/token`:
        return { body: { access_token: 'corp-token' } };
      case '/gettoken':
        return query.get('appsecret') === this.clientSecret
          ? { body: { errcode: 0, access_token: 'older-token', expires_in: 7200 } }
          : { body: { errcode: 40001 } };
      case '/v1.0/gateway/connections/open':
        return this.#openStream(body);
      case '/webhook':
        return this.#answerThroughWebhook(request);
      case '/media/upload':
        return this.#takeUpload(request);
      case '/app/registration/init':
        return { body: { errcode: 0, nonce: `nonce of ${body.source}` } };
      case '/app/registration/begin':
        return {
          body: {
            errcode: 0,
            device_code: 'device-1',
            verification_uri_complete: `${this.origin}/scan`,
            interval: 3,
            expires_in: 600,
          },
        };
      case '/app/registration/poll':
        return { body: this.registration.answer };
      case '/files/photo':
        return { headers: { 'Content-Type': 'image/png' }, body: Buffer.from('photo') };
      default:
        if (!isAuthorized && !isOpenDrivePath(path)) return { status: 404 };
        return answerDrive(request, this) ?? this.#routeAuthorized(request);
    }
  }

  #routeAuthorized({ method, path, body }: StandInRequest): Answer {
    switch (path) {
      case '/v1.0/card/instances':
        return method === 'POST' ? this.#showCard(body) : this.#changeCard(body);
      case '/v1.0/card/streaming': {
        const card = this.messages.find(({ id }) => id === body.outTrackId);
        if (!card?.isGrowing) return { status: 400, body: { code: 'card.finished' } };
        card.text = body.content;
        card.isGrowing = !body.isFinalize;
        return {};
      }
      case '/v1.0/robot/oToMessages/batchSend':
      case '/v1.0/robot/groupMessages/send':
        return this.#sendRobotMessage(body);
      case '/v1.0/robot/messageFiles/download':
        return { body: { downloadUrl: `${this.origin}/files/${body.downloadCode}` } };
      default:
        return { status: 404 };
    }
  }

  #openStream({ clientSecret }: Body): Answer {
    if (clientSecret !== this.clientSecret) return { status: 401 };
    const ticket = randomUUID();
    this.#tickets.add(ticket);
    return { body: { endpoint: this.origin.replace('http', 'ws'), ticket } };
  }

  #answerThroughWebhook({ query, body }: StandInRequest): Answer {
    const to = query.get('session') ?? '';
    const id = randomUUID();
    if (body.msgtype === 'markdown') {
      this.messages.push({ id, kind: 'markdown', to, text: body.markdown.text });
    } else {
      const mediaId = body[body.msgtype].mediaId;
      this.messages.push({
        id,
        kind: body.msgtype,
        to,
        text: this.uploads.get(mediaId)?.name ?? '',
      });
    }
    return { body: { errcode: 0 } };
  }

  #takeUpload({ query, body }: StandInRequest): Answer {
    if (query.get('access_token') !== 'older-token') return { body: { errcode: 40014 } };
    const [, name = '', content = ''] =
      /filename="([^"]*)"[^]*?\r\n\r\n([^]*?)\r\n--/.exec(String(body)) ?? [];
    const mediaId = `@${query.get('type')}-${this.uploads.size + 1}`;
    this.uploads.set(mediaId, { name, content });
    return { body: { errcode: 0, media_id: mediaId } };
  }

  #showCard({ outTrackId: id, target, cardData }: Body): Answer {
    const to = target.userId ?? target.openConversationId;
    const variables = cardData.cardParamMap;
    const text = variables.title ?? variables.content;
    this.messages.push({ id, kind: 'card', to, text, variables, isGrowing: true });
    return {};
  }

  #changeCard({ outTrackId, cardData }: Body): Answer {
    const card = this.messages.find(({ id }) => id === outTrackId);
    if (!card) return { status: 404 };
    card.variables = { ...card.variables, ...cardData.cardParamMap };
    return {};
  }

  #sendRobotMessage({ userIds, openConversationId, msgKey, msgParam }: Body): Answer {
    const param = parseJson(msgParam) as Record<string, string>;
    const kinds = {
      sampleMarkdown: 'markdown',
      sampleImageMsg: 'image',
      sampleFile: 'file',
      sampleAudio: 'voice',
    } as const;
    const kind = kinds[msgKey as keyof typeof kinds];
    const id = randomUUID();
    const text = param.text ?? this.uploads.get(param.photoURL ?? param.mediaId ?? '')?.name ?? '';
    this.messages.push({ id, kind, to: openConversationId ?? userIds[0], text });
    return { body: { processQueryKey: id } };
  }
}
