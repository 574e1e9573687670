import { once } from 'node:events';
import type { IncomingHttpHeaders } from 'node:http';
import type { Socket } from 'node:net';
import { CodedError } from '#shared/errors.ts';

const maxHandshakeLength = 64 * 1024;
const headEnd = '\r\n\r\n';

/**
 * Returns whether a page of another site sends the request out of the user's sight. The browser sets these headers, and
 * pages cannot change them.
 */
export function isHiddenCrossSiteRequest(headers: IncomingHttpHeaders): boolean {
  const isShown = headers['sec-fetch-dest'] === 'document' && !headers['sec-purpose'];
  return headers['sec-fetch-site'] === 'cross-site' && !isShown;
}

/**
 * Reads the start of a tunnel. Throws if it is the WebSocket handshake of a page of another host. A tunnel that carries
 * TLS does not show who uses it.
 */
export async function readTunnelStart(client: Socket, head: Buffer, host: string): Promise<Buffer> {
  let start = head;
  while (start.length === 0 || (isPlainText(start) && !start.includes(headEnd))) {
    await once(client, 'readable');
    const chunk = client.read() as Buffer | null;
    if (!chunk || start.length > maxHandshakeLength) throw new CodedError('ADDRESS_REFUSED');
    start = Buffer.concat([start, chunk]);
  }
  if (!isPlainText(start)) return start;
  const [handshake = ''] = start.toString('latin1').split(headEnd);
  const origin = /^origin:[ \t]*(\S+)/im.exec(handshake)?.[1] ?? '';
  if (URL.parse(origin)?.hostname !== host) throw new CodedError('ADDRESS_REFUSED');
  return start;
}

/** TLS starts with a control character. */
function isPlainText(start: Buffer): boolean {
  return start[0]! >= 0x20;
}
