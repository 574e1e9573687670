import { randomUUID } from 'node:crypto';
import type { Server } from 'node:http';
import { type RawData, type WebSocket, WebSocketServer } from 'ws';
import { isRecord, parseJson } from '#shared/json.ts';

interface Envelope {
  envelope_id: string;
  type: string;
  accepts_response_payload: boolean;
  payload: Record<string, unknown>;
  retry_attempt?: number;
}

/** The Socket Mode side of Slack: it delivers each event until it is acknowledged. */
export class SlackEvents {
  readonly acknowledged: string[] = [];
  /** What was acknowledged with a payload, which Slack shows to the user of a slash command. */
  readonly responses: Record<string, unknown>[] = [];
  readonly #sockets: WebSocketServer;
  readonly #facts: Record<string, unknown>;
  readonly #tickets = new Set<string>();
  #pending: Envelope[] = [];
  #last: Envelope | undefined;

  constructor(server: Server, { teamId, appId }: { teamId: string; appId: string }) {
    this.#facts = { team_id: teamId, api_app_id: appId, team: { id: teamId, domain: 'office' } };
    this.#sockets = new WebSocketServer({
      server,
      verifyClient: ({ req }: { req: { url?: string } }) => this.#tickets.delete(req.url ?? ''),
    });
    this.#sockets.on('connection', (socket) => this.#welcome(socket, appId));
  }

  get connections(): number {
    return [...this.#sockets.clients].filter((socket) => socket.readyState === socket.OPEN).length;
  }

  createAddress(origin: string): string {
    const path = `/link?ticket=${randomUUID()}`;
    this.#tickets.add(path);
    return origin.replace('http', 'ws') + path;
  }

  deliver(type: string, payload: Record<string, unknown>): void {
    const isEvent = type === 'events_api';
    this.#last = {
      envelope_id: randomUUID(),
      type,
      accepts_response_payload: !isEvent,
      payload: { ...this.#facts, ...payload },
    };
    this.#pending.push(this.#last);
    this.#send(this.#last);
  }

  /** Delivers the last event again in a new envelope. */
  repeat(): void {
    if (!this.#last) return;
    this.#last = { ...this.#last, envelope_id: randomUUID(), retry_attempt: 1 };
    this.#pending.push(this.#last);
    this.#send(this.#last);
  }

  /** Asks the client to open a new connection, as Slack does every few hours. */
  refresh(): void {
    this.#broadcast({ type: 'disconnect', reason: 'refresh_requested' });
  }

  /** Breaks the oldest connections, by default all of them. */
  cut(count?: number): void {
    for (const socket of [...this.#sockets.clients].slice(0, count)) socket.terminate();
  }

  close(): void {
    this.cut();
    this.#sockets.close();
  }

  #welcome(socket: WebSocket, appId: string): void {
    socket.on('message', (data: RawData) => {
      const message = parseJson((data as Buffer).toString());
      if (!isRecord(message)) return;
      const { envelope_id: id, payload } = message;
      this.acknowledged.push(String(id));
      if (isRecord(payload) && Object.keys(payload).length > 0) this.responses.push(payload);
      this.#pending = this.#pending.filter((envelope) => envelope.envelope_id !== id);
    });
    const connectionInfo = { app_id: appId };
    socket.send(
      JSON.stringify({ type: 'hello', num_connections: 1, connection_info: connectionInfo }),
    );
    for (const envelope of this.#pending) socket.send(JSON.stringify(envelope));
  }

  #send(envelope: Envelope): void {
    const socket = [...this.#sockets.clients].find(({ readyState, OPEN }) => readyState === OPEN);
    socket?.send(JSON.stringify(envelope));
  }

  #broadcast(message: object): void {
    for (const socket of this.#sockets.clients) socket.send(JSON.stringify(message));
  }
}
