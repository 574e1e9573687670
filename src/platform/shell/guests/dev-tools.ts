import type { WebSocket } from 'ws';
import { CodedError, errorMessage } from '#shared/errors.ts';
import { type DevToolsCommand, serveDevTools } from '../../dev-tools/dev-tools-server.ts';
import { type BrowserEvent, type BrowserPipe, ignoreGone } from '../browser/pipe.ts';
import type { GuestTarget } from './target.ts';

/** Shows a page of the browser in a window of its own. Returns the function that closes the window. */
export type OpenDevToolsWindow = (url: string) => Promise<() => Promise<void>>;

/** The sessions that the tools have in the browser. */
interface Attachment {
  browser: string;
  page: string;
}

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
      const url = await serveDevTools({
        frontEnd: 'devtools_app',
        signal: use.signal,
        connect: (tools) => connect(tools, target, end),
        onLeft: end,
      });
      const closeWindow = await this.#openWindow(url);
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

/** Connects the tools with a debugging session of their own. */
function connect(
  tools: WebSocket,
  { pipe, targetId }: GuestTarget,
  onLeft: () => void,
): (command: DevToolsCommand) => Promise<unknown> {
  const attaching = attach(pipe, targetId);
  relayEvents(tools, pipe, attaching).catch(onLeft);
  return async ({ method, params, sessionId }) => {
    const { page } = await attaching;
    try {
      return await pipe.send(method, params, sessionId ?? page);
    } catch (error) {
      throw new Error(reasonOf(error), { cause: error });
    }
  };
}

async function relayEvents(
  tools: WebSocket,
  pipe: BrowserPipe,
  attaching: Promise<Attachment>,
): Promise<void> {
  const closed = new Promise((resolve) => tools.once('close', resolve));
  const { browser, page } = await attaching;
  const sessions = new Set([page]);
  const stop = pipe.onEvent((event: BrowserEvent) => {
    const { method, params, sessionId } = event;
    if (sessionId === undefined || !sessions.has(sessionId)) return;
    if (method === 'Target.attachedToTarget') {
      sessions.add((params as { sessionId: string }).sessionId);
    }
    tools.send(JSON.stringify(sessionId === page ? { method, params } : event));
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
async function attach(pipe: BrowserPipe, targetId: string): Promise<Attachment> {
  type Session = { sessionId: string };
  const { sessionId: browser } = await pipe.send<Session>('Target.attachToBrowserTarget');
  const request = { targetId, flatten: true };
  const { sessionId: page } = await pipe.send<Session>('Target.attachToTarget', request, browser);
  return { browser, page };
}
