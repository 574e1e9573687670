import type { IncomingHttpHeaders, ServerResponse } from 'node:http';

export interface Call {
  url: URL;
  headers: IncomingHttpHeaders;
  body: Buffer;
  /** For answers that are written piece by piece. */
  response: ServerResponse;
  /** Fires when the answer is complete or the client has gone. */
  signal: AbortSignal;
  /** The entry in the record that tests keep. */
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
  /** When each piece of a streamed answer left, in milliseconds since 1970. */
  piecesSentAt: number[];
}

export interface Answer {
  status?: number;
  headers?: Record<string, string>;
  body?: string;
}

export interface Route {
  method: 'GET' | 'HEAD' | 'POST';
  path: string;
  /** Opened by the user's own browser, and therefore served without TLS too. */
  isPage?: boolean;
  /** Answers nothing when it has written the response itself. */
  handle: (call: Call) => Answer | undefined | Promise<Answer | undefined>;
}

/** Ends the handling of a request with this answer. */
export class Refusal extends Error {
  readonly answer: Answer;

  constructor(code: string, answer: Answer) {
    super(code);
    this.answer = answer;
  }
}

export function languageOf({ headers }: Call): string {
  return headers['accept-language'] ?? 'en';
}

export function json(value: unknown, status = 200): Answer {
  return {
    status,
    headers: { 'content-type': 'application/json', 'cache-control': 'no-store' },
    body: JSON.stringify(value),
  };
}
