import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { type WebSocket, WebSocketServer } from 'ws';
import { parseJson } from '#shared/json.ts';

type Frame = Record<string, unknown> & { type: string; traceId?: string };

interface ShownMessage {
  id: string;
  conversation: string;
  text: string;
  attachments: { contentType: string; name?: string; content?: unknown }[];
  replyToId?: string;
}

export const teamsBot = { appId: 'app-1', tenantId: 'tenant-1', appPassword: 'secret-1' };

/** Stands in for the gateway of Microsoft Teams: it keeps what the bot sends, and forwards what people write. */
export class TeamsGatewayStandIn {
  readonly origin: string;
  readonly frames: Frame[] = [];
  readonly requests: { route: string; token: string; body: Record<string, unknown> }[] = [];
  readonly messages: ShownMessage[] = [];
  readonly files: string[] = [];
  readonly approvals: unknown[] = [];
  readonly #sockets: WebSocketServer;
  readonly #close: () => Promise<void>;
  readonly #sessions = new Set<string>();
  readonly #answers = new Map<string, { status: number; body?: string }>();
  readonly #sentKeys = new Map<string, string>();
  /** The connections that may receive what people write. */
  readonly #registered = new Set<(frame: object) => void>();
  #pending: Frame[] = [];
  #last: Frame | undefined;
  /** Why commands are refused. */
  refusal: string | undefined;
  /** How many of the next commands Teams refuses because of its rate limit. */
  rateLimitedCommands = 0;
  /** The errors that a registration gets. */
  registrationErrors: object[] = [];

  private constructor(origin: string, sockets: WebSocketServer, close: () => Promise<void>) {
    this.origin = origin;
    this.#sockets = sockets;
    this.#close = close;
    sockets.on('connection', (socket) => this.#welcome(socket));
  }

  static async start(): Promise<TeamsGatewayStandIn> {
    let standIn: TeamsGatewayStandIn | undefined;
    const server = createServer((incoming, outgoing) => {
      standIn!.#serve(incoming, outgoing).catch(() => outgoing.destroy());
    });
    server.listen(0, '127.0.0.1');
    await once(server, 'listening');
    const { port } = server.address() as AddressInfo;
    const sockets = new WebSocketServer({
      server,
      verifyClient: ({ req }: { req: IncomingMessage }, accept) => {
        accept(standIn!.#sessions.has(bearerOf(req)), 401, 'Unauthorized');
      },
    });
    standIn = new TeamsGatewayStandIn(`http://127.0.0.1:${port}`, sockets, async () => {
      for (const socket of sockets.clients) socket.terminate();
      sockets.close();
      server.close().closeAllConnections();
    });
    return standIn;
  }

  close(): Promise<void> {
    return this.#close();
  }

  get connections(): number {
    return [...this.#sockets.clients].filter(({ readyState, OPEN }) => readyState === OPEN).length;
  }

  cut(): void {
    for (const socket of this.#sockets.clients) socket.terminate();
  }

  /** Ends all sessions, so that the next connection needs a new one. */
  expireSessions(): void {
    this.#sessions.clear();
  }

  /** Answers a route, such as "POST /v1/pairing/unbind". */
  answer(route: string, status: number, body?: string): void {
    this.#answers.set(route, { status, body });
  }

  /** Forwards what happened in Teams until it is acknowledged. */
  deliver(type: 'activity' | 'history' | 'invoke', activity: object): void {
    const conversation = { id: 'a:personal', conversationType: 'personal' };
    const from = { id: '29:ann', aadObjectId: 'ann', name: 'Ann' };
    const full = { id: randomUUID(), type: 'message', from, conversation, ...activity };
    const reference = {
      serviceUrl: 'https://smba.trafficmanager.net/emea/',
      conversation: { id: full.conversation.id },
      bot: { id: '28:app-1', name: 'Agent' },
    };
    this.#last = { type, deliveryId: randomUUID(), activity: { reference, ...full } };
    this.#enqueue(this.#last);
  }

  repeat(): void {
    if (this.#last) this.#enqueue({ ...this.#last, deliveryId: randomUUID() });
  }

  #enqueue(frame: Frame): void {
    this.#pending.push(frame);
    for (const answer of this.#registered) answer(frame);
  }

  #welcome(socket: WebSocket): void {
    const answer = (frame: object) => socket.send(JSON.stringify(frame));
    socket.once('close', () => this.#registered.delete(answer));
    socket.on('message', (data: Buffer) => {
      const frame = parseJson(data.toString()) as Frame;
      this.frames.push(frame);
      this.#handle(frame, answer);
    });
  }

  #handle(frame: Frame, answer: (frame: object) => void): void {
    const { type, traceId } = frame;
    if (type === 'ping') answer({ type: 'pong' });
    else if (type === 'delivery_ack') {
      this.#pending = this.#pending.filter(({ deliveryId }) => deliveryId !== frame.deliveryId);
    } else if (type === 'register') {
      const errors = this.registrationErrors;
      answer({ type: 'register_ack', traceId, ok: errors.length === 0, registered: [1], errors });
      if (errors.length > 0) return;
      this.#registered.add(answer);
      for (const pending of this.#pending) answer(pending);
    } else if (type === 'approve_pairing') {
      this.approvals.push(frame.requestId);
      answer({ type: 'approve_pairing_ack', traceId });
    } else {
      const isFile = type.startsWith('file_upload');
      const ackType = isFile ? 'file_ack' : 'ack';
      const refuse = (error: string, retryAfterMs?: number) =>
        answer({ type: ackType, traceId, ok: false, error, retryAfterMs });
      if (this.refusal) refuse(this.refusal);
      else if (this.rateLimitedCommands > 0) {
        this.rateLimitedCommands--;
        refuse('Too many requests', 50);
      } else if (isFile) {
        this.files.push(frame.fileName as string);
        answer({ type: ackType, traceId, activityId: randomUUID() });
      } else answer({ type: ackType, traceId, activityId: this.#show(frame) });
    }
  }

  #show(frame: Frame): string {
    const message = frame.message as Partial<ShownMessage>;
    const { text = '', attachments = [], replyToId } = message;
    const known = this.messages.find(({ id }) => id === frame.activityId);
    if (known) return Object.assign(known, { text, attachments }).id;
    const key = frame.messageKey as string | undefined;
    const sent = key && this.#sentKeys.get(key);
    if (sent) return sent;
    const id = randomUUID();
    if (key) this.#sentKeys.set(key, id);
    const { conversation } = frame.reference as { conversation: { id: string } };
    this.messages.push({ id, conversation: conversation.id, text, attachments, replyToId });
    return id;
  }

  async #serve(incoming: IncomingMessage, outgoing: ServerResponse): Promise<void> {
    const route = `${incoming.method} ${incoming.url}`;
    const content = await buffer(incoming);
    const body = (parseJson(content.toString()) ?? {}) as Record<string, unknown>;
    this.requests.push({ route, token: bearerOf(incoming), body });
    const { status, body: answer } = this.#answers.get(route) ?? this.#answer(route);
    outgoing.writeHead(status, { 'content-type': 'application/json' });
    outgoing.end(answer);
  }

  #answer(route: string): { status: number; body: string } {
    const json = (value: object) => ({ status: 200, body: JSON.stringify(value) });
    switch (route) {
      case 'POST /v1/session': {
        const gatewaySessionToken = randomUUID();
        this.#sessions.add(gatewaySessionToken);
        return json({ gatewaySessionToken });
      }
      case 'POST /v1/pairing/unbind':
        return json({ ok: true, removed: true });
      case 'POST /v1/media':
        return json({ mediaToken: randomUUID() });
      default:
        return json({ ok: true });
    }
  }
}

function bearerOf({ headers }: IncomingMessage): string {
  return headers.authorization?.replace('Bearer ', '') ?? '';
}
