import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { WebSocketServer } from 'ws';
import { parseJson } from '#shared/json.ts';
import { topics } from '../runtime/pushed-messages.ts';

// oxlint-disable-next-line typescript/no-explicit-any -- the stand-in reads what each request should hold
type Fields = Record<string, any>;

interface GatewayRequest {
  method: string;
  path: string;
  authorization?: string;
  body: Fields;
}

interface Answer {
  status?: number;
  body?: object;
}

/** Stands in for the gateway that lends the shared robot to the computers of employees. */
export class DorpaStandIn {
  readonly requests: GatewayRequest[] = [];
  /** Where the robot's webhooks lead. */
  platformOrigin = '';
  /** Replaces the answer to a request. */
  intercept?: (request: GatewayRequest) => Answer | undefined;
  readonly #server = createServer((incoming, outgoing) => {
    this.#serve(incoming, outgoing).catch(() => outgoing.destroy());
  });
  readonly #sockets = new WebSocketServer({
    server: this.#server,
    verifyClient: ({ req }: { req: IncomingMessage }, accept) => {
      accept(req.headers.authorization === `Bearer ${this.#session}`, 401);
    },
  });
  #session = '';
  readonly #pending = new Map<string, string>();
  #last = '';

  static async start(): Promise<DorpaStandIn> {
    const standIn = new DorpaStandIn();
    standIn.#server.listen(0, '127.0.0.1');
    await once(standIn.#server, 'listening');
    standIn.#sockets.on('connection', (socket) => {
      socket.on('message', (data: Buffer) => {
        const { code, headers } = parseJson(data.toString()) as Fields;
        if (code === 200) standIn.#pending.delete(headers.messageId);
      });
      for (const message of standIn.#pending.values()) socket.send(message);
    });
    return standIn;
  }

  get origin(): string {
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`;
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

  /** Forgets who is connected, as a gateway does that was restarted. */
  endSessions(): void {
    this.#session = '';
    this.cut();
  }

  /** Writes to the robot as an employee. Without a connection, the message waits for the next one. */
  say(content: string, staffId = 'staff-ann'): void {
    this.push('CALLBACK', topics.robotMessage, {
      msgId: randomUUID(),
      msgtype: 'text',
      text: { content },
      createAt: Date.now(),
      conversationId: `chat-${staffId}`,
      conversationType: '1',
      senderId: `$:${staffId}`,
      senderStaffId: staffId,
      senderNick: 'Ann',
      robotCode: 'tiroo',
      sessionWebhook: `${this.platformOrigin}/webhook?session=${staffId}`,
      sessionWebhookExpiredTime: Date.now() + 60 * 60_000,
    });
  }

  push(type: string, topic: string, data: unknown): void {
    const messageId = randomUUID();
    this.#last = JSON.stringify({ type, headers: { topic, messageId }, data });
    this.#pending.set(messageId, this.#last);
    this.repeat();
  }

  repeat(): void {
    for (const socket of this.#sockets.clients) socket.send(this.#last);
  }

  async #serve(incoming: IncomingMessage, outgoing: ServerResponse): Promise<void> {
    const { method = '', url: path = '', headers } = incoming;
    const body = (parseJson(await text(incoming)) ?? {}) as Fields;
    const request = { method, path, authorization: headers.authorization, body };
    this.requests.push(request);
    const { status = 200, body: answer = {} } = this.intercept?.(request) ?? this.#answer(request);
    outgoing.writeHead(status, { 'content-type': 'application/json' });
    outgoing.end(JSON.stringify(answer));
  }

  #answer({ method, path, authorization }: GatewayRequest): Answer {
    if (method === 'POST' && path === '/v1/bind') {
      const expiresAt = Date.now() + 60 * 60_000;
      this.#session = randomUUID();
      return { body: { sessionToken: this.#session, expiresAt, robotCode: 'tiroo' } };
    }
    if (authorization === `Bearer ${this.#session}` && path === '/v1/tamblo/access-token') {
      return { body: { accessToken: 'open-token' } };
    }
    if (path === '/v1/tamblo/access-token') return { status: 401 };
    return {};
  }
}
