import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import { maxMessageBytes, MessageMeter } from '#main/lib/system/message-meter.ts';

/**
 * Limits what a response puts into memory: a body that is read as a whole, or one event of a stream. A server that sends
 * without end, or a few compressed kilobytes that become gigabytes, would stop the application. Chunks have no limit.
 */
export function limitBody(response: Response, maxBytes = maxMessageBytes): Response {
  // A refusal is read as a whole, often from a copy, which a piped body would not allow.
  const isEventStream =
    response.ok && /^text\/event-stream/i.test(response.headers.get('content-type') ?? '');
  const body = isEventStream ? response.body?.pipeThrough(limitEvents(maxBytes)) : undefined;
  const readBytes = (): Promise<Uint8Array> => readBoundedBody(response, maxBytes);
  const text = async (): Promise<string> => new TextDecoder().decode(await readBytes());
  const json = async (): Promise<unknown> => {
    const bytes = await readBytes();
    new MessageMeter(maxBytes).add(bytes);
    return JSON.parse(new TextDecoder().decode(bytes));
  };
  return Object.defineProperties(response, {
    ...(body && { body: { value: body } }),
    text: { value: text },
    json: { value: json },
    arrayBuffer: { value: async () => new Uint8Array(await readBytes()).buffer },
  });
}

function limitEvents(maxBytes: number): TransformStream<Uint8Array, Uint8Array> {
  let meter = new MessageMeter(maxBytes);
  return new TransformStream({
    transform(chunk, controller) {
      const bytes = Buffer.from(chunk.buffer, chunk.byteOffset, chunk.length);
      // An empty line ends an event.
      const end = Math.max(...['\n\n', '\r\n\r\n', '\r\r'].map((line) => bytes.lastIndexOf(line)));
      if (end >= 0) meter = new MessageMeter(maxBytes);
      meter.add(bytes.subarray(Math.max(end, 0)));
      controller.enqueue(chunk);
    },
  });
}
