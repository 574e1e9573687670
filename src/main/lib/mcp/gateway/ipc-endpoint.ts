import { existsSync } from 'node:fs';
import { chmod, lstat, mkdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { CallToolResult, JSONRPCMessage, Server } from '@modelcontextprotocol/server';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { closeWithTimeout } from './close-with-timeout.ts';
import { type CancelledRequest, SocketTransport } from './socket-transport.ts';

export interface IpcOptions {
  socketPath: () => string;
  platform: NodeJS.Platform;
  /** Set in shared mode only. In identity mode the socket serves nothing but the virtual machine. */
  createSharedServer?: () => Promise<Server>;
  /** Serves the `tools/call` requests of the local virtual machine in identity mode. */
  handleVmToolCall?: (params: unknown, signal: AbortSignal) => Promise<CallToolResult>;
  watchIntervalMs?: number;
}

/** Connectors start one after another, so their changes are announced together. */
const toolRefreshDelayMs = 50;
/** A longer path does not fit into the address of a Unix socket on every system. */
const maxSocketPathBytes = 100;

/** Returns the endpoint's path for a data directory: a named pipe on Windows, a socket file elsewhere. */
export function getDefaultSocketPath(dataDirectory: string, platform: NodeJS.Platform): string {
  const name = `nuvikwork-mcp-${sha256Hex(dataDirectory).slice(0, 16)}`;
  if (platform === 'win32') return `\\\\.\\pipe\\${name}`;
  const preferred = path.join(dataDirectory, 'ipc', 'mcp.sock');
  const fits = Buffer.byteLength(preferred) <= maxSocketPathBytes;
  return fits ? preferred : path.join(tmpdir(), name, 'mcp.sock');
}

/** The gateway's socket or named pipe. It restarts itself when its socket file is deleted. */
export class IpcEndpoint {
  /** Set while the endpoint is up. */
  socketPath: string | undefined;
  readonly #options: IpcOptions;
  readonly #log: CategoryLogger;
  /** The virtual machine's running calls, by request id. */
  readonly #vmCalls = new Map<unknown, AbortController>();
  #transport: SocketTransport | undefined;
  #server: Server | undefined;
  #watcher: NodeJS.Timeout | undefined;
  #recovery: Promise<void> | undefined;
  #pendingIpcToolRefresh: { server: Server; timer: NodeJS.Timeout } | undefined;

  constructor(options: IpcOptions, log: CategoryLogger) {
    this.#options = options;
    this.#log = log;
  }

  async startIpcListener(): Promise<void> {
    const { platform, createSharedServer } = this.#options;
    const socketPath = this.#options.socketPath();
    const isPipe = platform === 'win32';
    if (!isPipe) await prepareSocketDirectory(socketPath);
    const transport = new SocketTransport(socketPath);
    this.#transport = transport;
    transport.onerror = (error) => this.#log.error('IPC transport error', { error: error.message });
    transport.onclose = () => this.#log.info('IPC transport closed');
    if (createSharedServer)
      await this.#connectSharedIpcServer(await createSharedServer(), transport);
    else {
      transport.onmessage = (message) => void this.#serveVirtualMachine(transport, message);
      await transport.start();
    }
    if (!isPipe) await chmod(socketPath, 0o600);
    this.socketPath = socketPath;
    this.#log.info(`Running at ${socketPath} (${isPipe ? 'Named Pipe' : 'Unix Socket'} mode)`);
    if (!isPipe) this.#watch(socketPath);
  }

  async stopIpcListener(): Promise<void> {
    // A running recovery would start the endpoint again behind us.
    await this.#recovery;
    await this.#close();
  }

  /** Tells the connected clients to list the tools again. */
  notifyToolsChanged(): void {
    const server = this.#server;
    if (!server || this.#pendingIpcToolRefresh) return;
    const timer = setTimeout(() => {
      this.#pendingIpcToolRefresh = undefined;
      void this.#sendToolListChanged(server);
    }, toolRefreshDelayMs).unref();
    this.#pendingIpcToolRefresh = { server, timer };
  }

  async #sendToolListChanged(server: Server): Promise<void> {
    try {
      await server.sendToolListChanged();
    } catch (error) {
      this.#log.warn('Failed to announce changed tools', { error: errorMessage(error) });
    }
  }

  async #close(): Promise<void> {
    const pending = this.#pendingIpcToolRefresh;
    this.#pendingIpcToolRefresh = undefined;
    clearTimeout(pending?.timer);
    clearInterval(this.#watcher);
    const [server, transport] = [this.#server, this.#transport];
    try {
      if (server) await closeWithTimeout(() => server.close(), 'IPC MCP Server', this.#log);
    } catch (error) {
      // The server stays in place, so its clients still need the notice.
      if (pending) await this.#sendToolListChanged(pending.server);
      throw error;
    }
    this.#server = undefined;
    if (transport) await closeWithTimeout(() => transport.close(), 'IPC transport', this.#log);
    this.#transport = undefined;
    this.socketPath = undefined;
  }

  async #connectSharedIpcServer(server: Server, transport: SocketTransport): Promise<void> {
    transport.onRequestCancelled = (request) => this.#logDisconnect(request);
    await server.connect(transport);
    this.#server = server;
  }

  /** The transport has aborted the call already, which also cancels the approvals that it waits for. */
  #logDisconnect({ id, sourceChatId, toolName }: CancelledRequest): void {
    if (toolName === 'common_cli_bash') return;
    const outcome = sourceChatId
      ? 'cancelling pending PAT approvals'
      : 'no sourceChatId, skipping PAT cleanup';
    const fields = { id, chat: sourceChatId?.slice(-8) };
    this.#log.warn(`IPC client disconnected mid-request, ${outcome}`, fields);
  }

  async #serveVirtualMachine(transport: SocketTransport, message: JSONRPCMessage): Promise<void> {
    if (!('method' in message)) return;
    if (message.method === 'notifications/cancelled') {
      this.#vmCalls.get(message.params?.requestId)?.abort();
    }
    if (!('id' in message)) return;
    const { handleVmToolCall } = this.#options;
    const reply = { jsonrpc: '2.0', id: message.id } as const;
    if (message.method !== 'tools/call' || !handleVmToolCall) {
      return transport.send({ ...reply, error: { code: -32601, message: 'Method not found' } });
    }
    const call = new AbortController();
    this.#vmCalls.set(message.id, call);
    try {
      const result = await handleVmToolCall(message.params, call.signal);
      await transport.send({ ...reply, result });
    } catch (error) {
      await transport.send({ ...reply, error: { code: -32603, message: errorMessage(error) } });
    } finally {
      this.#vmCalls.delete(message.id);
    }
  }

  #watch(socketPath: string): void {
    this.#watcher = setInterval(() => {
      if (this.#recovery || existsSync(socketPath)) return;
      this.#recovery = this.#recoverIpcListener(socketPath).finally(() => {
        this.#recovery = undefined;
      });
    }, this.#options.watchIntervalMs ?? 10_000).unref();
  }

  async #recoverIpcListener(socketPath: string): Promise<void> {
    this.#log.warn('IPC socket file missing, initiating recovery', { socketPath });
    try {
      await this.#close();
      await this.startIpcListener();
      this.#log.info('IPC socket file recovered successfully');
    } catch (error) {
      const fields = { socketPath, error: errorMessage(error) };
      this.#log.error('IPC socket recovery failed, will retry on next check', fields);
      this.#watch(socketPath);
    }
  }
}

/** Socket callers present no token, so the directory must be private to the user. */
export async function prepareSocketDirectory(socketPath: string): Promise<void> {
  const directory = path.dirname(socketPath);
  await mkdir(directory, { recursive: true, mode: 0o700 });
  const stats = await lstat(directory);
  if (!stats.isDirectory() || stats.uid !== process.getuid?.()) {
    throw new Error('The IPC socket directory belongs to another user');
  }
  await chmod(directory, 0o700);
  // A crash leaves the old socket file behind.
  await rm(socketPath, { force: true });
}
