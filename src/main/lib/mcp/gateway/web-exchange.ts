import type { IncomingMessage, ServerResponse } from 'node:http';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { ReadableStream } from 'node:stream/web';
import { errorCode } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';

/**
 * Converts a Node request to a web request, with the parsed body if that is JSON. Returns undefined if the body is too
 * large; it is still drained, so that the client receives the error.
 */
export async function readRequest(
  incoming: IncomingMessage,
  maxBytes: number,
): Promise<{ request: Request; parsedBody?: unknown } | undefined> {
  const chunks: Buffer[] = [];
  let total = 0;
  for await (const chunk of incoming as AsyncIterable<Buffer>) {
    total += chunk.length;
    if (total <= maxBytes) chunks.push(chunk);
  }
  if (total > maxBytes) return undefined;
  const { method, headers, url = '/' } = incoming;
  const body = Buffer.concat(chunks);
  const request = new Request(new URL(url, `http://${headers.host}`), {
    method,
    headers: Object.entries(headers) as [string, string][],
    body,
  });
  return { request, parsedBody: parseJson(body.toString()) };
}

export async function sendResponse(answer: Response, outgoing: ServerResponse): Promise<void> {
  outgoing.writeHead(answer.status, Object.fromEntries(answer.headers));
  if (!answer.body) {
    outgoing.end();
    return;
  }
  // The headers go out at once, so that the client does not time out during a long call.
  outgoing.flushHeaders();
  try {
    await pipeline(Readable.fromWeb(answer.body as ReadableStream), outgoing);
  } catch (error) {
    // A client that disconnects early is not a failure.
    if (errorCode(error) !== 'ERR_STREAM_PREMATURE_CLOSE') throw error;
  }
}
