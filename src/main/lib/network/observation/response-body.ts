import type { PhaseEnd, PhaseObserver } from '../request-options.ts';

type ConsumeMethod = 'text' | 'json' | 'arrayBuffer' | 'blob' | 'formData';

const consumeMethods = new Set<PropertyKey>(['text', 'json', 'arrayBuffer', 'blob', 'formData']);

/** Wraps a response so that reading its body is reported to the observer. */
export function wrapResponseBody(response: Response, observer: PhaseObserver): Response {
  let body: ReadableStream<Uint8Array> | null | undefined;
  return new Proxy(response, {
    get(target, property) {
      if (property === 'body') {
        body ??= target.body && wrapReadableStreamBody(target.body, observer);
        return body;
      }
      if (property === 'clone') return () => wrapResponseBody(target.clone(), observer);
      if (consumeMethods.has(property)) {
        return () => consumeResponseBody(target, observer, property as ConsumeMethod);
      }
      const value: unknown = Reflect.get(target, property, target);
      return typeof value === 'function' ? value.bind(target) : value;
    },
  });
}

async function consumeResponseBody(
  response: Response,
  observer: PhaseObserver,
  method: ConsumeMethod,
): Promise<unknown> {
  const attributes = { 'devizovev.network.body.consume_method': method };
  observer.recordPhaseStart('read_body', attributes);
  try {
    const value: unknown = await response[method]();
    const size = sizeOf(value);
    observer.recordPhaseEnd('read_body', {
      outcome: 'success',
      attributes: { ...attributes, 'devizovev.network.body.bytes_read': size },
    });
    return value;
  } catch (error) {
    observer.recordPhaseEnd('read_body', { outcome: 'failure', error, attributes });
    throw error;
  }
}

/** Returns the size of a body in bytes, or undefined for a parsed value. */
function sizeOf(value: unknown): number | undefined {
  if (typeof value === 'string') return Buffer.byteLength(value);
  if (value instanceof ArrayBuffer) return value.byteLength;
  return value instanceof Blob ? value.size : undefined;
}

/** Wraps a body stream, passing each chunk through as it arrives. */
function wrapReadableStreamBody(
  source: ReadableStream<Uint8Array>,
  observer: PhaseObserver,
): ReadableStream<Uint8Array> {
  const attributes = {
    'devizovev.network.body.consume_method': 'stream',
    'devizovev.network.body.bytes_read': 0,
    'devizovev.network.body.chunk_count': 0,
  };
  let reader: ReadableStreamDefaultReader<Uint8Array> | undefined;
  let hasEnded = false;
  const open = (): ReadableStreamDefaultReader<Uint8Array> => {
    if (!reader) observer.recordPhaseStart('read_body', { ...attributes });
    reader ??= source.getReader();
    return reader;
  };
  const end = (result: Omit<PhaseEnd, 'attributes'>): void => {
    if (!hasEnded) observer.recordPhaseEnd('read_body', { ...result, attributes });
    hasEnded = true;
  };

  return new ReadableStream<Uint8Array>(
    {
      async pull(controller) {
        try {
          const { done, value } = await open().read();
          // The consumer cancelled during the read.
          if (hasEnded) return;
          if (done) {
            end({ outcome: 'success' });
            controller.close();
            return;
          }
          attributes['devizovev.network.body.bytes_read'] += value.byteLength;
          attributes['devizovev.network.body.chunk_count'] += 1;
          controller.enqueue(value);
        } catch (error) {
          end({ outcome: 'failure', error });
          controller.error(error);
        }
      },
      async cancel(reason) {
        const opened = open();
        end({ outcome: 'cancelled', error: reason });
        await opened.cancel(reason);
      },
    },
    // Read from the source only on demand.
    { highWaterMark: 0 },
  );
}
