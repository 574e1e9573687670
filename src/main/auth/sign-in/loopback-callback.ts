import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { untilAborted } from '#shared/async/abort.ts';

export interface LoopbackCallback {
  redirectUri: string;
  /** Waits for the browser to come back with this state; everybody else gets nothing. */
  receive(state: string, signal: AbortSignal): Promise<Visit>;
  /** An answer that is on its way still arrives. */
  close(): void;
}

export interface Visit {
  url: URL;
  answer(page: string): void;
}

const headers = {
  connection: 'close',
  'content-type': 'text/html; charset=utf-8',
  'cache-control': 'no-store',
  // The address of the page holds the authorisation code.
  'referrer-policy': 'no-referrer',
  'content-security-policy': "default-src 'none'; style-src 'unsafe-inline'",
};

/** Opens a port on this computer to which the sign-in page sends the browser back. */
export async function openLoopbackCallback(path: string): Promise<LoopbackCallback> {
  const server = createServer();
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject).listen(0, '127.0.0.1', resolve);
  });
  const { port } = server.address() as AddressInfo;
  const redirectUri = `http://127.0.0.1:${port}${path}`;

  const receive = (state: string): Promise<Visit> =>
    new Promise((resolve) => {
      let isReceived = false;
      server.on('request', (request, response) => {
        const address = `http://127.0.0.1:${port}${request.url}`;
        const url = URL.canParse(address) ? new URL(address) : undefined;
        const isExpected = url?.pathname === path && url.searchParams.get('state') === state;
        if (!isExpected || isReceived) {
          response.writeHead(404, { connection: 'close' }).end();
          return;
        }
        isReceived = true;
        resolve({ url, answer: (page) => void response.writeHead(200, headers).end(page) });
      });
    });
  return {
    redirectUri,
    receive: (state, signal) => untilAborted(receive(state), signal),
    close: () => void server.close(),
  };
}
