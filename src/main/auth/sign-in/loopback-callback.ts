import { createServer } from 'node:http';
import { untilAborted } from '#shared/async/abort.ts';
import { resultPagePolicy } from './result-page.ts';

interface LoopbackCallback {
  redirectUri: string;
  /** Waits for the first request with this state. All other requests get a 404. */
  receive(state: string, signal: AbortSignal): Promise<CallbackRequest>;
  /** Stops listening. A response that is being sent still arrives. */
  close(): void;
}

export interface CallbackRequest {
  url: URL;
  respond(html: string): void;
}

export interface StaticPage {
  path: string;
  html: string;
  contentSecurityPolicy: string;
}

const headers = {
  connection: 'close',
  'content-type': 'text/html; charset=utf-8',
  'cache-control': 'no-store',
  // The callback URL holds the authorisation code.
  'referrer-policy': 'no-referrer',
};

interface LoopbackOptions {
  /** Defaults to any free port. */
  port?: number;
  /** The name of this machine in the redirect URI. */
  host?: 'localhost' | '127.0.0.1';
  page?: StaticPage;
}

/** Opens a loopback port for the browser to return to, and optionally serves one page on it. */
export async function openLoopbackCallback(
  path: string,
  { port = 0, host = '127.0.0.1', page }: LoopbackOptions = {},
): Promise<LoopbackCallback> {
  let expected: { state: string; resolve: (request: CallbackRequest) => void } | undefined;
  const server = createServer((request, response) => {
    const address = origin + request.url;
    const url = URL.canParse(address) ? new URL(address) : undefined;
    const send = (html: string, policy: string): void =>
      void response.writeHead(200, { ...headers, 'content-security-policy': policy }).end(html);
    if (page && url?.pathname === page.path) {
      send(page.html, page.contentSecurityPolicy);
    } else if (url?.pathname === path && url.searchParams.get('state') === expected?.state) {
      expected.resolve({ url, respond: (html) => send(html, resultPagePolicy()) });
      expected = undefined;
    } else {
      response.writeHead(404, { connection: 'close' }).end();
    }
  });
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject).listen(port, '127.0.0.1', resolve);
  });
  const address = server.address();
  if (address === null || typeof address === 'string') {
    server.close();
    throw new Error('Failed to get server address');
  }
  const origin: string = `http://${host}:${address.port}`;
  return {
    redirectUri: origin + path,
    receive: (state, signal) =>
      untilAborted(new Promise((resolve) => (expected = { state, resolve })), signal),
    close: () => void server.close(),
  };
}
