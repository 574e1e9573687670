import type { IncomingHttpHeaders, ServerResponse } from 'node:http';

export interface Call {
  url: URL;
  /** The decoded values of the path parameters. */
  params: Readonly<Record<string, string>>;
  headers: IncomingHttpHeaders;
  body: Buffer;
  /** Lets a handler stream its response. */
  response: ServerResponse;
  /** Aborts when the response is complete or the client disconnects. */
  signal: AbortSignal;
  /** The request's entry in the log that tests read. */
  received?: ReceivedRequest;
}

export interface ReceivedRequest {
  method: string;
  host: string;
  path: string;
  query: string;
  headers: IncomingHttpHeaders;
  /** Parsed if it was JSON. */
  body: unknown;
  /** When each chunk of a streamed response was sent, in milliseconds since the epoch. */
  piecesSentAt: number[];
}

export interface Reply {
  status?: number;
  headers?: Record<string, string>;
  body?: string | Uint8Array;
}

export interface Route {
  method: 'GET' | 'HEAD' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';
  /** A segment such as `:id` matches any value, which the handler finds in `call.params`. */
  path: string;
  /** Limits the route to these origins. By default it answers on every host. */
  origins?: readonly string[];
  /** Marks a page for the user's browser, which is also served without TLS. */
  isPage?: boolean;
  /** Returns undefined if it has written the response itself. */
  handle: (call: Call) => Reply | undefined | Promise<Reply | undefined>;
}

/** Aborts the handling of a request and sends this reply. */
export class HttpError extends Error {
  readonly reply: Reply;

  constructor(code: string, reply: Reply) {
    super(code);
    this.reply = reply;
  }
}

export function languageOf({ headers }: Call): string {
  return headers['accept-language'] ?? 'en';
}

export function formOf({ body }: Call): URLSearchParams {
  return new URLSearchParams(body.toString());
}

export function zipArchive(content: Uint8Array): Reply {
  const headers = { 'content-type': 'application/zip', 'content-length': `${content.length}` };
  return { headers, body: content };
}

export function json(value: unknown, status = 200, headers?: Reply['headers']): Reply {
  return {
    status,
    headers: { 'content-type': 'application/json', 'cache-control': 'no-store', ...headers },
    body: JSON.stringify(value),
  };
}
