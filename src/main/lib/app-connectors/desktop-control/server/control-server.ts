import { randomBytes, randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { chmod, rm } from 'node:fs/promises';
import { createServer, type Server as SocketServer, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { PassThrough } from 'node:stream';
import type { McpServer } from '@modelcontextprotocol/server';
import { serveStdio, StdioServerTransport } from '@modelcontextprotocol/server/stdio';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { isSameSecret } from '#platform/system/same-secret.ts';
import { errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { type ConnectionFile, connectionFileName, greetingSchema } from './connection-file.ts';
import { type DirectoryEnvironment, prepareControlDirectory } from './control-directory.ts';

interface Deps extends DirectoryEnvironment {
  /** Holds the connection file, and the socket where its path is short enough. */
  directory: string;
  /** Creates the tools for one connected program. */
  createServer: (instance: string) => McpServer;
  log: CategoryLogger;
  greetingTimeoutMs?: number;
}

const maxGreetingBytes = 4096;
const maxConnections = 16;
/** A longer path does not fit into the address of a Unix socket on every system. */
const maxSocketPathBytes = 100;
const lineFeed = 10;

/** Serves the user's other programs. Each one has to read the token from a file that only this user can read. */
export class DesktopControlServer {
  readonly #deps: Deps;
  readonly #sockets = new Set<Socket>();
  readonly #token = randomBytes(32).toString('base64url');
  readonly #instance = randomUUID();
  #server: SocketServer | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  get connectionFile(): string {
    return path.join(this.#deps.directory, connectionFileName);
  }

  async start(): Promise<void> {
    const { directory, platform, log } = this.#deps;
    const endpoint = this.#chooseEndpoint();
    const isFile = platform !== 'win32';
    await prepareControlDirectory(directory, this.#deps);
    if (isFile) await prepareControlDirectory(path.dirname(endpoint), this.#deps);
    const server = createServer((socket) => this.#accept(socket));
    server.maxConnections = maxConnections;
    server.listen(endpoint);
    await once(server, 'listening');
    this.#server = server;
    try {
      if (isFile) await chmod(endpoint, 0o600);
      const content: ConnectionFile = { endpoint, token: this.#token, instance: this.#instance };
      await writeFileAtomic(this.connectionFile, JSON.stringify(content), { mode: 0o600 });
    } catch (error) {
      await this.stop();
      throw error;
    }
    log.info('Desktop control started');
  }

  async stop(): Promise<void> {
    const server = this.#server;
    this.#server = undefined;
    await rm(this.connectionFile, { force: true });
    if (!server) return;
    const closed = once(server, 'close');
    server.close();
    for (const socket of this.#sockets) socket.destroy();
    await closed;
    this.#deps.log.info('Desktop control stopped');
  }

  #chooseEndpoint(): string {
    const { directory, platform } = this.#deps;
    if (platform === 'win32') return String.raw`\\.\pipe\nuvikwork-control-${this.#instance}`;
    const preferred = path.join(directory, 'control.sock');
    if (Buffer.byteLength(preferred) <= maxSocketPathBytes) return preferred;
    const name = `nuvikwork-control-${sha256Hex(directory).slice(0, 16)}`;
    return path.join(tmpdir(), name, 'control.sock');
  }

  #accept(socket: Socket): void {
    const { greetingTimeoutMs = 5000, log } = this.#deps;
    this.#sockets.add(socket);
    socket.on('close', () => this.#sockets.delete(socket));
    socket.on('error', (error) => {
      log.warn('Desktop control connection failed', { error: errorMessage(error) });
    });
    let received = Buffer.alloc(0);
    const timer = setTimeout(() => socket.destroy(), greetingTimeoutMs).unref();
    socket.on('close', () => clearTimeout(timer));
    const greet = (chunk: Buffer): void => {
      received = Buffer.concat([received, chunk]);
      const end = received.indexOf(lineFeed);
      if (end < 0 && received.length <= maxGreetingBytes) return;
      socket.off('data', greet);
      clearTimeout(timer);
      if (end < 0 || !this.#isAdmitted(received.toString('utf8', 0, end))) {
        log.warn('A program without the right token was turned away from desktop control');
        socket.destroy();
        return;
      }
      this.#serve(socket, received.subarray(end + 1));
    };
    socket.on('data', greet);
  }

  #isAdmitted(greeting: string): boolean {
    const { data } = greetingSchema.safeParse(parseJson(greeting));
    return isSameSecret(this.#token, data?.token ?? '');
  }

  #serve(socket: Socket, received: Uint8Array): void {
    // It keeps what arrives before the transport listens.
    const input = new PassThrough();
    input.write(received);
    socket.pipe(input);
    const handle = serveStdio(() => this.#deps.createServer(this.#instance), {
      transport: new StdioServerTransport(input, socket),
      onerror: (error) =>
        this.#deps.log.warn('Desktop control request failed', { error: errorMessage(error) }),
    });
    socket.on('close', () => void handle.close().catch(() => {}));
  }
}
