import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import { CodedError } from '#shared/errors.ts';

/** No server sends as much that is of use in memory. Parsed, it can take ten times as much. */
const defaultMaxBytes = 64 * 1024 * 1024;

/**
 * Limits what a response puts into memory: a body that is read as a whole, or one event of a stream. A server that sends
 * without end, or a few compressed kilobytes that become gigabytes, would stop the application. Chunks have no limit.
 */
export function limitBody(response: Response, maxBytes = defaultMaxBytes): Response {
  // A refusal is read as a whole, often from a copy, which a piped body would not allow.
  const isEventStream =
    response.ok && response.headers.get('content-type')?.startsWith('text/event-stream');
  const body = isEventStream ? response.body?.pipeThrough(limitEvents(maxBytes)) : undefined;
  const readBytes = (): Promise<Uint8Array> => readBoundedBody(response, maxBytes);
  const text = async (): Promise<string> => new TextDecoder().decode(await readBytes());
  return Object.defineProperties(response, {
    ...(body && { body: { value: body } }),
    text: { value: text },
    json: { value: async (): Promise<unknown> => JSON.parse(await text()) },
    arrayBuffer: { value: async () => new Uint8Array(await readBytes()).buffer },
  });
}

function limitEvents(maxBytes: number): TransformStream<Uint8Array, Uint8Array> {
  let size = 0;
  return new TransformStream({
    transform(chunk, controller) {
      const bytes = Buffer.from(chunk.buffer, chunk.byteOffset, chunk.length);
      // An empty line ends an event.
      const end = Math.max(...['\n\n', '\r\n\r\n', '\r\r'].map((line) => bytes.lastIndexOf(line)));
      size = end < 0 ? size + chunk.length : chunk.length - end;
      if (size > maxBytes) throw new CodedError('BODY_TOO_LARGE');
      controller.enqueue(chunk);
    },
  });
}
