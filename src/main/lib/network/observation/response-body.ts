import type { PhaseEnd, PhaseObserver } from '../request-options.ts';

type ConsumeMethod = 'text' | 'json' | 'arrayBuffer' | 'blob' | 'formData';

const consumeMethods = new Set<PropertyKey>(['text', 'json', 'arrayBuffer', 'blob', 'formData']);

/** The response as it is, except that the observer hears how its body is read. */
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

/** Parsed values no longer know how large they were. */
function sizeOf(value: unknown): number | undefined {
  if (typeof value === 'string') return Buffer.byteLength(value);
  if (value instanceof ArrayBuffer) return value.byteLength;
  return value instanceof Blob ? value.size : undefined;
}

/** Passes every chunk on as it comes. */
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
          // Somebody cancelled while we waited.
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
    // Nothing is read before somebody asks for it.
    { highWaterMark: 0 },
  );
}
