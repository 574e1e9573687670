import { randomUUID } from 'node:crypto';
import { AppRuntimeError } from '#shared/apps/errors.ts';
import { isRecord } from '#shared/json.ts';

type Message = Record<string, unknown>;

/** What an MCP server of any library speaks through. */
interface ServerTransport {
  onmessage?: (message: Message) => void;
  onclose?: () => void;
  start: () => Promise<void>;
  send: (message: Message) => Promise<void>;
  close: () => Promise<void>;
}

interface McpServer {
  connect: (transport: ServerTransport) => Promise<void>;
  close?: () => Promise<void>;
}

/** Runs the MCP server that a service exports as `mcpServer`, and answers the host's requests to it. */
export class ServiceMcpServer {
  readonly #register: (serverId: string) => Promise<unknown>;
  readonly #answers = new Map<unknown, (answer: Message | null) => void>();
  #current: { id: string; server: McpServer; transport: ServerTransport } | undefined;

  constructor(register: (serverId: string) => Promise<unknown>) {
    this.#register = register;
  }

  async answer(operation: string, payload: unknown, exported: unknown): Promise<unknown> {
    const { serverId, message } = isRecord(payload) ? payload : {};
    switch (operation) {
      case 'runtime.mcp.activate':
        return this.#activate(exported);
      case 'runtime.mcp.message':
        return this.#deliver(serverId, message);
      case 'runtime.mcp.close':
        if (this.#current?.id === serverId) await this.#close();
        return null;
      default:
        throw new AppRuntimeError('TARGET_NOT_FOUND', `Unknown request: ${operation}`);
    }
  }

  async #activate(exported: unknown): Promise<null> {
    // Without a server there is nothing to register, which the host reports.
    if (!isServer(exported)) return null;
    if (!this.#current) {
      const transport = this.#createTransport();
      await exported.connect(transport);
      this.#current = { id: randomUUID(), server: exported, transport };
    }
    await this.#register(this.#current.id);
    return null;
  }

  #createTransport(): ServerTransport {
    const transport: ServerTransport = {
      start: async () => {},
      close: async () => transport.onclose?.(),
      send: async (message) => {
        const { id, method } = message;
        if (method === undefined) {
          this.#answers.get(id)?.(message);
          this.#answers.delete(id);
        } else if (id !== undefined) {
          const error = { code: -32_601, message: 'The host answers no requests of services' };
          queueMicrotask(() => transport.onmessage?.({ jsonrpc: '2.0', id, error }));
        }
      },
    };
    return transport;
  }

  #deliver(serverId: unknown, message: unknown): Promise<Message | null> | null {
    const current = this.#current;
    if (!current || current.id !== serverId || !isRecord(message)) {
      throw new AppRuntimeError('TARGET_NOT_FOUND', 'The MCP server is closed');
    }
    const { id, method, params } = message;
    if (id === undefined || method === undefined) {
      current.transport.onmessage?.(message);
      // A cancelled request gets no answer.
      if (method === 'notifications/cancelled' && isRecord(params)) {
        this.#answers.get(params.requestId)?.(null);
        this.#answers.delete(params.requestId);
      }
      return null;
    }
    return new Promise((resolve) => {
      this.#answers.set(id, resolve);
      current.transport.onmessage?.(message);
    });
  }

  async #close(): Promise<void> {
    const current = this.#current;
    this.#current = undefined;
    for (const resolve of this.#answers.values()) resolve(null);
    this.#answers.clear();
    await current?.server.close?.();
  }
}

function isServer(value: unknown): value is McpServer {
  return isRecord(value) && typeof value.connect === 'function';
}
