import { once } from 'node:events';
import { chmod } from 'node:fs/promises';
import { createServer, type Server, type Socket } from 'node:net';
import { prepareSocketDirectory } from '#main/lib/mcp/gateway/ipc-endpoint.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ClientTransport } from './browser-client.ts';
import { createPipeFrameParser, encodePipeFrame } from './pipe-frames.ts';

interface Deps {
  /** Called for each connection. Returns what handles its messages. */
  onConnection: (transport: ClientTransport) => {
    onMessage: (message: unknown) => void;
    onClose: () => void;
  };
  platform?: NodeJS.Platform;
  log: CategoryLogger;
}

/** Accepts the programs that browsers start to reach the application. */
export class NativePipeServer {
  readonly #deps: Deps;
  readonly #sockets = new Set<Socket>();
  #server: Server | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  get isRunning(): boolean {
    return this.#server?.listening === true;
  }

  async start(pipePath: string): Promise<void> {
    const isFile = (this.#deps.platform ?? process.platform) !== 'win32';
    if (isFile) await prepareSocketDirectory(pipePath);
    const server = createServer((socket) => this.#accept(socket));
    server.listen(pipePath);
    await once(server, 'listening');
    this.#server = server;
    // The folder keeps other users out already before this.
    if (isFile) await chmod(pipePath, 0o600);
  }

  async stop(): Promise<void> {
    const server = this.#server;
    this.#server = undefined;
    if (!server) return;
    const closed = once(server, 'close');
    server.close();
    for (const socket of this.#sockets) socket.destroy();
    await closed;
  }

  #accept(socket: Socket): void {
    const { onConnection, log } = this.#deps;
    this.#sockets.add(socket);
    const { onMessage, onClose } = onConnection({
      kind: 'native',
      get isOpen() {
        return !socket.destroyed && socket.writable;
      },
      send: (text) => void socket.write(encodePipeFrame(text)),
      close: () => socket.end(),
    });
    const onError = (error: Error): void =>
      log.warn('Native relay pipe failed', { error: error.message });
    socket.on(
      'data',
      createPipeFrameParser(onMessage, onError, () => socket.destroy()),
    );
    socket.on('error', onError);
    socket.on('close', () => {
      this.#sockets.delete(socket);
      onClose();
    });
  }
}
