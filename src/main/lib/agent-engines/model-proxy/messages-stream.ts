import { Readable } from 'node:stream';
import { cutStreamFailure, openEventStream } from '#platform/agent-sdk/model/event-stream.ts';
import { failureOfStreamError, toModelFailure } from '#platform/agent-sdk/model/model-failure.ts';
import { isRecord, parseJson } from '#shared/json.ts';

interface Upstream {
  /** Records why an answer broke off, and returns the JSON text of the error that the engine gets. */
  reportBrokenAnswer(reason: string): string;
  signal: AbortSignal;
}

/**
 * Makes a stream in the Messages format that breaks off after its first words end with an error that engines take as
 * final. OpenCode asks again when it merely loses the connection, and the user would read half an answer followed by
 * a whole one.
 */
export function finishBrokenAnswer(response: Response, upstream: Upstream): Response {
  const { ok, status, body } = response;
  if (!ok || !body || !response.headers.get('content-type')?.includes('text/event-stream')) {
    return response;
  }
  const headers = new Headers(response.headers);
  headers.delete('content-length');
  const events = Readable.toWeb(Readable.from(relay(response, upstream))) as ReadableStream;
  return new Response(events, { status, headers });
}

async function* relay(response: Response, upstream: Upstream): AsyncGenerator<Uint8Array, void> {
  const { signal } = upstream;
  let hasText = false;
  let isComplete = false;
  try {
    for await (const data of await openEventStream(response, signal, () => {})) {
      const event = parseJson(data);
      if (!isRecord(event)) continue;
      const { type, delta, error } = event;
      if (type === 'error' && hasText) throw failureOfStreamError(error);
      hasText ||= isRecord(delta) && delta.type === 'text_delta' && delta.text !== '';
      isComplete ||= type === 'message_stop';
      yield encode(String(type), JSON.stringify(event));
    }
    if (hasText && !isComplete) throw cutStreamFailure();
  } catch (error) {
    // An answer without words can be asked for again, which a broken connection tells the engine to do.
    if (!hasText || signal.aborted) throw error;
    if (isComplete) return;
    yield encode('error', upstream.reportBrokenAnswer(toModelFailure(error).reason));
  }
}

function encode(type: string, json: string): Uint8Array {
  return Buffer.from(`event: ${type}\ndata: ${json}\n\n`);
}
