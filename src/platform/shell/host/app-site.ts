import { createHash } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Duplex } from 'node:stream';
import type { WebSocket, WebSocketServer } from 'ws';
import { errorMessage } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { Welcome } from '../page/bridge.ts';
import { bridgeScript } from '../page/script.ts';
import type { Admission } from './admission.ts';
import type { HostWindow } from './host-window.ts';
import type { IpcHub } from './ipc.ts';
import { PageDocument } from './page-document.ts';
import { PageFiles } from './page-files.ts';
import { refuseUpgrade, type Site } from './server.ts';

const maxRequestSize = 1024 * 1024;
/** Strangers can send such a request, too. */
const maxEntrySize = 64 * 1024;
const socketTimeoutMs = 60_000;
const maxMessageSize = 256 * 1024 * 1024;

/** The page that hosts a dialog when no window is open. */
export const dialogAddress = '/~dialog';
/** The empty page follows the system's light or dark theme. */
const emptyPage =
  '<!doctype html><meta name="color-scheme" content="light dark"><title>\u2007</title>';
const textStyle = 'max-width: 32em; margin: 30vh auto; padding: 0 20px; font: 15px/1.6 system-ui';

const protections = {
  'content-security-policy': "frame-ancestors 'self'",
  'permissions-policy': 'focus-without-user-activation=(self)',
  'cross-origin-opener-policy': 'same-origin',
  'cross-origin-resource-policy': 'same-origin',
  'x-content-type-options': 'nosniff',
  'referrer-policy': 'no-referrer',
};

interface Deps {
  pagesDirectory: string;
  pagePolicy: string | undefined;
  admission: Admission<HostWindow>;
  ipc: IpcHub;
  schemeKeys: () => Record<string, string>;
  /** Returns the text that a page shows when it is refused. */
  refusalText: () => string;
  log: CategoryLogger;
}

/**
 * Serves the application's pages and their connections. The static files are open to any local user; everything
 * else needs a ticket and then a document's key.
 */
export class AppSite implements Site {
  readonly #deps: Deps;
  readonly #script = bridgeScript();
  readonly #scriptTag: string;
  readonly #files: PageFiles;
  readonly #documents = new Map<string, PageDocument>();
  #sockets: WebSocketServer | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
    const version = createHash('sha256').update(this.#script).digest('hex').slice(0, 16);
    this.#scriptTag = `<script src="/~bridge.js?${version}"></script>`;
    this.#files = new PageFiles({
      root: deps.pagesDirectory,
      policy: deps.pagePolicy,
      scriptTag: this.#scriptTag,
    });
  }

  /** Preloads the modules that only connected pages need, while the browser is starting. */
  async prepare(): Promise<void> {
    const { WebSocketServer } = await import('ws');
    this.#sockets = new WebSocketServer({
      noServer: true,
      maxPayload: maxMessageSize,
      // Compression costs more than it saves on the loopback interface.
      perMessageDeflate: false,
      handleProtocols: () => 'shell.1',
    });
  }

  async respond(request: IncomingMessage, response: ServerResponse): Promise<void> {
    for (const [name, value] of Object.entries(protections)) response.setHeader(name, value);
    switch (String(request.url).replace(/\?.*/s, '')) {
      case '/~enter':
        return this.#respondToPage(request, response, {
          maxSize: maxEntrySize,
          answer: (body) => this.#enter(body),
        });
      case '/~sync': {
        const document = this.#documents.get(String(request.headers['x-shell-document']));
        return this.#respondToPage(request, response, {
          maxSize: maxRequestSize,
          answer: document && ((body) => this.#answerSync(document, body)),
        });
      }
      case '/~bridge.js':
        response.setHeader('cache-control', 'max-age=31536000, immutable');
        response.setHeader('content-type', 'text/javascript; charset=utf-8');
        response.end(this.#script);
        return;
      case '/~blank':
      case dialogAddress:
        response.setHeader('content-type', 'text/html; charset=utf-8');
        response.end(request.url === dialogAddress ? emptyPage + this.#scriptTag : emptyPage);
        return;
      case '/~refused':
        response.setHeader('content-type', 'text/html; charset=utf-8');
        response.end(`${emptyPage}<p style="${textStyle}">${this.#deps.refusalText()}</p>`);
        return;
      default:
        return this.#files.respond(request, response);
    }
  }

  upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    const key = request.headers['sec-websocket-protocol']?.split(/, */)[1] ?? '';
    const document = this.#documents.get(key);
    if (!this.#sockets || !isOwnOrigin(request) || !document || document.isConnected) {
      refuseUpgrade(socket);
      return;
    }
    this.#sockets.handleUpgrade(request, socket, head, (webSocket) => {
      this.#listen(document, webSocket);
      document.connect(webSocket);
    });
  }

  #listen(document: PageDocument, socket: WebSocket): void {
    const report = (error: unknown): void =>
      this.#deps.log.warn('A page sent what cannot be read', { error: errorMessage(error) });
    socket.on('error', report);
    socket.on('message', (data: Buffer, isBinary) => {
      try {
        this.#deps.ipc.receive(document, isBinary ? data : data.toString());
      } catch (error) {
        report(error);
        socket.close(1007);
      }
    });
  }

  async #respondToPage(
    request: IncomingMessage,
    response: ServerResponse,
    { maxSize, answer }: PageRequest,
  ): Promise<void> {
    if (request.method !== 'POST' || !isOwnOrigin(request) || !answer) {
      response.writeHead(403).end();
      return;
    }
    const body = await readBody(request, maxSize);
    const { status, text } = body === undefined ? { status: 413, text: '' } : await answer(body);
    response.writeHead(status, { 'content-type': 'text/plain; charset=utf-8' }).end(text);
  }

  #enter(body: string): Answer {
    const entry = parseJson(body);
    if (!isRecord(entry) || typeof entry.address !== 'string') return { status: 400, text: '' };
    const { admission, schemeKeys } = this.#deps;
    const redeemed = admission.redeemTicket(String(entry.ticket));
    const token = redeemed?.token ?? String(entry.token);
    const window = redeemed?.window ?? admission.findWindow(token);
    if (!window) return { status: 403, text: '' };
    const document = new PageDocument(window, entry.address);
    this.#documents.set(document.key, document);
    document.onClosed(() => this.#documents.delete(document.key));
    // A tab that closes immediately never opens its socket.
    setTimeout(() => document.isConnected || document.close(), socketTimeoutMs).unref();
    window.page.enter(document);
    const { key, documentId } = document;
    const welcome: Welcome = { token, key, documentId, schemeKeys: schemeKeys() };
    return { status: 200, text: JSON.stringify(welcome) };
  }

  async #answerSync(document: PageDocument, body: string): Promise<Answer> {
    try {
      return { status: 200, text: await this.#deps.ipc.answerSync(document, body) };
    } catch (error) {
      this.#deps.log.warn('A page sent what cannot be read', { error: errorMessage(error) });
      return { status: 400, text: '' };
    }
  }
}

interface Answer {
  status: number;
  text: string;
}

interface PageRequest {
  maxSize: number;
  /** Undefined for a sender that is unknown, whose request is refused unread. */
  answer: ((body: string) => Answer | Promise<Answer>) | undefined;
}

function isOwnOrigin({ headers }: IncomingMessage): boolean {
  return headers.origin === `http://${headers.host}`;
}

/** Returns the request body, or undefined if it exceeds the size limit. */
async function readBody(request: IncomingMessage, maxSize: number): Promise<string | undefined> {
  if (Number(request.headers['content-length'] ?? Infinity) > maxSize) return undefined;
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk as Buffer);
  return Buffer.concat(chunks).toString();
}
