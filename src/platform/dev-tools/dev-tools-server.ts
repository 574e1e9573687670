import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import type { WebSocket } from 'ws';
import { errorMessage } from '#shared/errors.ts';
import { newSecret } from '../shell/host/admission.ts';

export interface DevToolsCommand {
  id: number;
  method: string;
  params?: object;
  /** The session of a frame or worker. It is absent for the page or program itself. */
  sessionId?: string;
}

interface Options {
  /** The tools for a page, or those for a program. */
  frontEnd: 'devtools_app' | 'js_app';
  signal: AbortSignal;
  /** Called when the tools have connected. Returns the function that carries out their commands. */
  connect: (tools: WebSocket) => (command: DevToolsCommand) => Promise<unknown>;
  /** Called when the tools close, or do not connect in time, because the user has closed them while they loaded. */
  onLeft: () => void;
  connectTimeoutMs?: number;
}

/** Lets the browser's developer tools debug something until the signal fires. Returns the URL that opens them. */
export async function serveDevTools(options: Options): Promise<string> {
  const { frontEnd, signal, connect, onLeft, connectTimeoutMs = 60_000 } = options;
  const { WebSocketServer } = await import('ws');
  signal.throwIfAborted();
  // Every program of this computer can reach the port, so the path is secret.
  const path = `/${newSecret()}`;
  const server = new WebSocketServer({
    host: '127.0.0.1',
    port: 0,
    path,
    verifyClient: ({ origin }: { origin: string }) => origin === 'devtools://devtools',
  });
  const timer = setTimeout(onLeft, connectTimeoutMs);
  signal.addEventListener('abort', () => {
    clearTimeout(timer);
    server.close();
    for (const client of server.clients) client.terminate();
  });
  server.on('connection', (socket) => {
    clearTimeout(timer);
    socket.on('close', onLeft);
    socket.on('error', () => socket.terminate());
    const run = connect(socket);
    socket.on('message', (data: Buffer) => {
      const command = JSON.parse(data.toString()) as DevToolsCommand;
      const { id, sessionId } = command;
      run(command)
        .then(
          (result) => ({ result }),
          (error: unknown) => ({ error: { code: -32_000, message: errorMessage(error) } }),
        )
        .then((answer) => socket.send(JSON.stringify({ id, sessionId, ...answer })))
        .catch(() => socket.terminate());
    });
  });
  await once(server, 'listening', { signal });
  const { port } = server.address() as AddressInfo;
  return `devtools://devtools/bundled/${frontEnd}.html?ws=127.0.0.1:${port}${path}`;
}
