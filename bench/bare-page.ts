import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as delay } from 'node:timers/promises';
import { WebSocketServer } from 'ws';

export interface Stream {
  count: number;
  /** Milliseconds between two words. */
  pause: number;
}

/**
 * Serves an empty page, as the baseline for what the browser and the machine cost by themselves. `/words`
 * streams numbered words, and a WebSocket echoes its messages.
 */
export class BarePage {
  /** When each word of the last stream was sent, in milliseconds since 1970. */
  sentAt: number[] = [];
  readonly #server = createServer((request, response) => {
    const { pathname, searchParams } = new URL(request.url ?? '', 'http://bare');
    const count = Number(searchParams.get('count'));
    const pause = Number(searchParams.get('pause'));
    if (pathname === '/words') void this.#stream(response, { count, pause });
    else if (pathname === '/picture') {
      response.setHeader('content-type', 'image/gif').end(bigPicture);
    } else response.setHeader('content-type', 'text/html').end('<h2>Nothing but this</h2>');
  });

  get port(): number {
    return (this.#server.address() as AddressInfo).port;
  }

  async serve(): Promise<void> {
    new WebSocketServer({ server: this.#server }).on('connection', (socket) => {
      socket.on('message', (data, isBinary) => socket.send(data, { binary: isBinary }));
    });
    this.#server.listen(0, '127.0.0.1');
    await once(this.#server, 'listening');
  }

  close(): void {
    this.#server.close();
    this.#server.closeAllConnections();
  }

  async #stream(response: ServerResponse, { count, pause }: Stream): Promise<void> {
    this.sentAt = [];
    const start = performance.now();
    for (let index = 0; index < count; index += 1) {
      const early = start + index * pause - performance.now();
      if (early > 0) await delay(early);
      this.sentAt.push(performance.timeOrigin + performance.now());
      if (!response.write(numberedWord(index))) await once(response, 'drain');
    }
    response.end();
  }
}

/** Returns a word that carries its index. Some end a paragraph, as in real text. */
export function numberedWord(index: number): string {
  return `word${index}.${index % 50 === 49 ? '\n\n' : ' '}`;
}

/** A one-pixel image padded to 50 MB. */
export const bigPicture = Buffer.concat([
  Buffer.from('R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw==', 'base64'),
  Buffer.alloc(5e7),
]);
