import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import type { WebSocket } from 'ws';
import { type BrowserEvent, type BrowserPipe, ignoreGone } from '../browser/pipe.ts';
import { newSecret } from '../host/admission.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { GuestTarget } from './target.ts';

/** Shows a page of the browser in a window of its own. Returns the function that closes the window. */
export type OpenDevToolsWindow = (url: string) => Promise<() => Promise<void>>;

interface Command {
  id: number;
  method: string;
  params?: object;
  /** The session of a frame or worker. It is absent for the page itself. */
  sessionId?: string;
}

const frontEnd = 'devtools://devtools/bundled/devtools_app.html';

/**
 * Runs the browser's developer tools for one guest. The guests' browser has no screen, so the tools open in the one that
 * shows our own pages, and debug the guest through a socket.
 */
export class GuestDevTools {
  readonly #openWindow: OpenDevToolsWindow;
  #use: AbortController | undefined;

  constructor(openWindow: OpenDevToolsWindow) {
    this.#openWindow = openWindow;
  }

  get isOpen(): boolean {
    return this.#use !== undefined;
  }

  async open(target: GuestTarget): Promise<void> {
    if (this.#use) return;
    const use = new AbortController();
    this.#use = use;
    const end = (): void => {
      if (this.#use === use) this.close();
    };
    try {
      const closeWindow = await this.#openWindow(await serveDebugger(target, use.signal, end));
      const close = (): void => void closeWindow().catch(ignoreGone);
      if (use.signal.aborted) close();
      else use.signal.addEventListener('abort', close);
    } catch (error) {
      end();
      throw error;
    }
  }

  close(): void {
    this.#use?.abort();
    this.#use = undefined;
  }
}

/** Lets developer tools debug the page until the signal fires. Returns their URL. `onLeft` is called when they close. */
async function serveDebugger(
  target: GuestTarget,
  signal: AbortSignal,
  onLeft: () => void,
): Promise<string> {
  const { WebSocketServer } = await import('ws');
  // Every program of this computer can reach the port, so the path is secret.
  const path = `/${newSecret()}`;
  const server = new WebSocketServer({
    host: '127.0.0.1',
    port: 0,
    path,
    verifyClient: ({ origin }: { origin: string }) => origin === 'devtools://devtools',
  });
  signal.addEventListener('abort', () => {
    server.close();
    for (const client of server.clients) client.terminate();
  });
  server.on('connection', (socket) => {
    socket.on('close', onLeft);
    socket.on('error', () => socket.terminate());
    relay(socket, target).catch(onLeft);
  });
  await once(server, 'listening', { signal });
  const { port } = server.address() as AddressInfo;
  return `${frontEnd}?ws=127.0.0.1:${port}${path}`;
}

/** Connects the tools with a debugging session of their own. */
async function relay(socket: WebSocket, { pipe, targetId }: GuestTarget): Promise<void> {
  const closed = new Promise((resolve) => socket.once('close', resolve));
  const attaching = attach(pipe, targetId);
  socket.on('message', (data: Buffer) => {
    const { id, method, params, sessionId } = JSON.parse(data.toString()) as Command;
    attaching
      .then(({ page }) => pipe.send(method, params, sessionId ?? page))
      .then(
        (result) => ({ result }),
        (error: unknown) => ({ error: { code: -32_000, message: reasonOf(error) } }),
      )
      .then((answer) => socket.send(JSON.stringify({ id, sessionId, ...answer })))
      .catch(() => socket.terminate());
  });
  const { browser, page } = await attaching;
  const sessions = new Set([page]);
  const stop = pipe.onEvent((event: BrowserEvent) => {
    const { method, params, sessionId } = event;
    if (sessionId === undefined || !sessions.has(sessionId)) return;
    if (method === 'Target.attachedToTarget') {
      sessions.add((params as { sessionId: string }).sessionId);
    }
    socket.send(JSON.stringify(sessionId === page ? { method, params } : event));
  });
  await closed;
  stop();
  await pipe.send('Target.detachFromTarget', { sessionId: browser }).catch(ignoreGone);
}

function reasonOf(error: unknown): string {
  const details = error instanceof CodedError ? error.trpcDetails : undefined;
  return details?.kind === 'browser' && details.reason ? details.reason : errorMessage(error);
}

/** A session within one of the browser's own keeps the guests from taking the page for a new window. */
async function attach(
  pipe: BrowserPipe,
  targetId: string,
): Promise<{ browser: string; page: string }> {
  type Session = { sessionId: string };
  const { sessionId: browser } = await pipe.send<Session>('Target.attachToBrowserTarget');
  const request = { targetId, flatten: true };
  const { sessionId: page } = await pipe.send<Session>('Target.attachToTarget', request, browser);
  return { browser, page };
}
