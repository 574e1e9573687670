import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { once } from 'node:events';
import { setTimeout as delay } from 'node:timers/promises';
import { WebSocketServer } from 'ws';

const html = '<!doctype html><title>Bare</title><h2>Nothing but this</h2><p id="text"></p>';

export interface BarePage {
  port: number;
  /** When each word of the last stream left, in milliseconds since 1970. */
  sentAt: number[];
  close(): void;
}

/**
 * A page without an application, and a server that does no more than to answer: what the machine and the
 * browser need by themselves.
 *
 * `/words?count=&pause=` streams numbered words, `/bytes?count=` sends bytes, a socket sends back what it hears.
 */
export async function serveBarePage(): Promise<BarePage> {
  const sentAt: number[] = [];
  const server = createServer(async (request, response) => {
    const { pathname, searchParams } = new URL(request.url ?? '', 'http://bare');
    const count = Number(searchParams.get('count'));
    if (pathname === '/bytes') {
      response.end(Buffer.alloc(count));
      return;
    }
    response.writeHead(200, { 'content-type': 'text/html' });
    if (pathname !== '/words') {
      response.end(html);
      return;
    }
    const start = performance.now();
    sentAt.length = 0;
    for (let index = 0; index < count; index += 1) {
      const early = start + index * Number(searchParams.get('pause')) - performance.now();
      if (early > 0) await delay(early);
      sentAt.push(performance.timeOrigin + performance.now());
      if (!response.write(numberedWord(index))) await once(response, 'drain');
    }
    response.end();
  });
  new WebSocketServer({ server, perMessageDeflate: false }).on('connection', (socket) => {
    socket.on('message', (data, isBinary) => socket.send(data, { binary: isBinary }));
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  return {
    port: (server.address() as AddressInfo).port,
    sentAt,
    close() {
      server.closeAllConnections();
      server.close();
    },
  };
}

/** Texts are made of paragraphs. */
export function numberedWord(index: number): string {
  return `word${index}.${index % 50 === 49 ? '\n\n' : ' '}`;
}
