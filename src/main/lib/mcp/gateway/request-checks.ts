import { timingSafeEqual } from 'node:crypto';
import type { IncomingHttpHeaders, IncomingMessage } from 'node:http';

/** A refusal as JSON-RPC has it. */
export interface RequestRefusal {
  status: number;
  code: number;
  message: string;
  headers?: Record<string, string>;
}

const forbidden: RequestRefusal = { status: 403, code: -32001, message: 'Forbidden' };

/**
 * Only programs of this machine that know the key get through. A web page is turned away even if it had
 * the key, and whichever name it has made to lead here.
 */
export function validateLocalJsonRpcRequest(
  { method, headers, socket }: IncomingMessage,
  key: string,
): RequestRefusal | undefined {
  if (
    method === 'OPTIONS' ||
    !isAllowedBrowserRequest(headers) ||
    !isLocalHost(headers.host, socket.localPort)
  ) {
    return forbidden;
  }
  if (method !== 'POST') {
    return { status: 405, code: -32000, message: 'Method not allowed', headers: { Allow: 'POST' } };
  }
  if (!/^application\/json\s*(;|$)/i.test(headers['content-type'] ?? '')) {
    return { status: 415, code: -32002, message: 'Unsupported media type' };
  }
  if (!hasValidHttpAuthToken(headers['x-api-key'], key)) {
    return { status: 401, code: -32003, message: 'Unauthorized' };
  }
  return undefined;
}

/** Node's own `fetch` sends "sec-fetch-mode: cors" as well; everything else comes from browsers alone. */
function isAllowedBrowserRequest(headers: IncomingHttpHeaders): boolean {
  return !Object.entries(headers).some(
    ([name, value]) =>
      name === 'origin' ||
      (name.startsWith('sec-fetch-') && !(name === 'sec-fetch-mode' && value === 'cors')),
  );
}

function isLocalHost(host: string | undefined, port: number | undefined): boolean {
  return host === `127.0.0.1:${port}` || host === `localhost:${port}`;
}

function hasValidHttpAuthToken(given: string | string[] | undefined, expected: string): boolean {
  if (typeof given !== 'string') return false;
  const [one, other] = [given, expected].map((text) => Buffer.from(text));
  return one!.length === other!.length && timingSafeEqual(one!, other!);
}
