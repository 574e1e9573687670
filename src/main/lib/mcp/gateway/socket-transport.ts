import { once } from 'node:events';
import { createServer, type Socket } from 'node:net';
import type { JSONRPCMessage, RequestId, Transport } from '@modelcontextprotocol/server';
import * as z from 'zod';

const optionalText = z.string().optional().catch(undefined);
const callerSchema = z.object({
  sourceChatId: optionalText,
  subChatId: optionalText,
  sourceSubChatId: optionalText,
  sessionId: optionalText,
});

const requestIdSchema = z.union([z.string(), z.number()]);
const messageSchema = z.looseObject({
  jsonrpc: z.literal('2.0'),
  id: requestIdSchema.optional(),
  method: z.string(),
  params: z.record(z.string(), z.unknown()).optional(),
});

/** A request whose client disconnected before it was answered. */
export interface CancelledRequest {
  id: RequestId;
  sourceChatId?: string;
  subChatId?: string;
  toolName?: string;
}

const maxLineLength = 4 * 1024 * 1024;

/** Reads the conversation that an IPC caller names in a request's `_meta`. */
export function readIpcCaller(meta: unknown) {
  const { sourceSubChatId, ...caller } = callerSchema.safeParse(meta).data ?? {};
  return { ...caller, subChatId: caller.subChatId ?? sourceSubChatId };
}

/** Carries newline-delimited JSON-RPC between one MCP server and many clients of a socket or named pipe. */
export class SocketTransport implements Transport {
  onmessage?: Transport['onmessage'];
  onerror?: (error: Error) => void;
  onclose?: () => void;
  onRequestCancelled?: (request: CancelledRequest) => void;
  readonly #path: string;
  readonly #server = createServer((socket) => this.#accept(socket));
  readonly #sockets = new Set<Socket>();
  /** Unanswered requests under ids of our own, because the ids of different clients collide. */
  readonly #requests = new Map<RequestId, { socket: Socket; request: CancelledRequest }>();
  #nextId = 1;

  constructor(path: string) {
    this.#path = path;
  }

  async start(): Promise<void> {
    this.#server.listen(this.#path);
    await once(this.#server, 'listening');
    this.#server.on('error', (error) => this.onerror?.(error));
  }

  /** Sends a response or a related notification to the request's client, and anything else to all clients. */
  async send(message: JSONRPCMessage, options?: { relatedRequestId?: RequestId }): Promise<void> {
    if ('method' in message) {
      const { relatedRequestId } = options ?? {};
      if (relatedRequestId !== undefined)
        write(this.#requests.get(relatedRequestId)?.socket, message);
      else for (const socket of this.#sockets) write(socket, message);
      return;
    }
    const pending = this.#requests.get(message.id ?? '');
    this.#requests.delete(message.id ?? '');
    write(pending?.socket, { ...message, id: pending?.request.id });
  }

  async close(): Promise<void> {
    if (!this.#server.listening) return;
    this.#server.close();
    for (const socket of this.#sockets) socket.destroy();
    await once(this.#server, 'close');
    this.onclose?.();
  }

  #accept(socket: Socket): void {
    this.#sockets.add(socket);
    let buffered = '';
    socket.setEncoding('utf8');
    socket.on('data', (chunk: string) => {
      const lines = (buffered + chunk).split('\n');
      buffered = lines.pop() ?? '';
      for (const line of lines) if (line.trim()) this.#receive(socket, line);
      if (buffered.length > maxLineLength) socket.destroy(new Error('IPC message too large'));
    });
    socket.on('error', (error) => this.onerror?.(error));
    socket.on('close', () => {
      this.#sockets.delete(socket);
      for (const request of this.#cancel(socket)) this.onRequestCancelled?.(request);
    });
  }

  #receive(socket: Socket, line: string): void {
    const message = parseMessage(line);
    if (!message) {
      write(socket, { jsonrpc: '2.0', id: null, error: { code: -32700, message: 'Parse error' } });
      return;
    }
    const { id, method, params = {} } = message;
    if (id !== undefined) {
      const ownId = this.#nextId++;
      const { sourceChatId, subChatId } = readIpcCaller(params._meta);
      const request = { id, sourceChatId, subChatId, toolName: optionalText.parse(params.name) };
      this.#requests.set(ownId, { socket, request });
      this.onmessage?.({ ...message, id: ownId });
    } else if (method === 'notifications/cancelled') {
      this.#cancel(socket, (request) => request.id === params.requestId);
    } else this.onmessage?.(message);
  }

  /** Tells the server to abort a client's outstanding requests, and returns them. */
  #cancel(socket: Socket, isMeant = (_request: CancelledRequest) => true): CancelledRequest[] {
    return Array.from(this.#requests)
      .filter(([, pending]) => pending.socket === socket && isMeant(pending.request))
      .map(([requestId, { request }]) => {
        this.#requests.delete(requestId);
        const params = { requestId };
        this.onmessage?.({ jsonrpc: '2.0', method: 'notifications/cancelled', params });
        return request;
      });
  }
}

function parseMessage(line: string): z.infer<typeof messageSchema> | undefined {
  try {
    return messageSchema.parse(JSON.parse(line));
  } catch {
    return undefined;
  }
}

function write(socket: Socket | undefined, message: object): void {
  if (socket?.writable) socket.write(`${JSON.stringify(message)}\n`);
}
