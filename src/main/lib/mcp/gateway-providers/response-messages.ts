import { createParser } from 'eventsource-parser';
import { isRecord, parseJson } from '#shared/json.ts';

type Message = Record<string, unknown>;

interface Observer {
  /** Called for each JSON-RPC error. Returns which authorisation failure it is, if any. */
  onError: (error: Message) => 'provider' | 'account' | null;
  /** Called for each message. Without it, only responses that may hold an error are parsed. */
  onMessage?: (message: Message) => void;
}

/**
 * Reads the JSON-RPC messages of a response. A plain JSON response that reports an authorisation failure becomes a 401;
 * a stream has already begun, so it is passed on unchanged.
 */
export async function observeMessages(response: Response, observer: Observer): Promise<Response> {
  const type = response.headers.get('content-type') ?? '';
  if (type.includes('text/event-stream') && response.body) {
    return new Response(response.body.pipeThrough(observeEvents(observer)), response);
  }
  if (!type.includes('json')) return response;
  const text = await response.text();
  const isUnauthorized = observe(text, observer);
  const { statusText, headers } = response;
  const status = isUnauthorized ? 401 : response.status;
  return new Response(text, { status, statusText, headers });
}

function observeEvents(observer: Observer): TransformStream<Uint8Array, Uint8Array> {
  const decoder = new TextDecoder();
  const parser = createParser({ onEvent: ({ data }) => void observe(data, observer) });
  return new TransformStream({
    transform(chunk, controller) {
      controller.enqueue(chunk);
      parser.feed(decoder.decode(chunk, { stream: true }));
    },
  });
}

/** Returns whether the text reports an authorisation failure. */
function observe(text: string, { onError, onMessage }: Observer): boolean {
  if (!onMessage && !text.includes('"error"')) return false;
  const messages = [parseJson(text)].flat().filter(isRecord);
  if (onMessage) messages.forEach(onMessage);
  const errors = messages.map(({ error }) => error).filter(isRecord);
  return errors.map(onError).some((kind) => kind !== null);
}
