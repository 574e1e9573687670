import { once } from 'node:events';
import type { ServerResponse } from 'node:http';
import { untilAborted } from '#shared/async/abort.ts';
import { hopByHopHeaders } from '../model-gateway/upstream-headers.ts';

/** Observes a response body on its way to the engine. */
export interface ResponseTap {
  write(chunk: Uint8Array): void;
  end(): void;
}

/** `fetch` has already decoded a body with only these codings. */
const decodedCodings = new Set(['gzip', 'deflate', 'br']);

/** Streams the response to the engine without buffering. Rejects if either side breaks off. */
export async function pipeResponse(
  upstream: Response,
  reply: ServerResponse,
  signal: AbortSignal,
  taps: readonly ResponseTap[] = [],
): Promise<void> {
  signal.throwIfAborted();
  reply.statusCode = upstream.status;
  const dropped = listDroppedHeaders(upstream.headers);
  for (const [name, value] of upstream.headers) {
    if (!dropped.has(name)) reply.appendHeader(name, value);
  }
  if (upstream.body) {
    reply.flushHeaders();
    await copyBody(upstream.body, reply, signal, taps);
  }
  for (const tap of taps) tap.end();
  reply.end();
}

async function copyBody(
  body: ReadableStream<Uint8Array>,
  reply: ServerResponse,
  signal: AbortSignal,
  taps: readonly ResponseTap[],
): Promise<void> {
  const reader = body.getReader();
  for (;;) {
    const { done, value } = await untilAborted(reader.read(), signal);
    if (done) return;
    for (const tap of taps) tap.write(value);
    if (!reply.write(value)) await once(reply, 'drain', { signal });
  }
}

function listDroppedHeaders(headers: Headers): Set<string> {
  const listOf = (name: string): string[] =>
    headers
      .get(name)
      ?.split(',')
      .map((item) => item.trim().toLowerCase()) ?? [];
  const codings = listOf('content-encoding');
  const isDecoded = codings.length > 0 && codings.every((coding) => decodedCodings.has(coding));
  return new Set([
    ...hopByHopHeaders,
    ...listOf('connection'),
    ...(isDecoded ? ['content-encoding', 'content-length'] : []),
  ]);
}
