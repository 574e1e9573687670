import { createParser } from 'eventsource-parser';
import { untilAborted } from '#shared/async/abort.ts';
import { readErrorMessage } from '#shared/model-api/server-errors.ts';
import { ModelFailure, failureOfResponse } from './model-failure.ts';

/** Posts a JSON body and resolves to the `data` of each server-sent event. Rejects with a `ModelFailure`. */
export type PostRequest = (body: object) => Promise<AsyncIterable<string>>;

const maxErrorBodyLength = 64 * 1024;
const maxEventLength = 32 * 1024 * 1024;

/** Returns the events of a successful streamed response, and throws the failure of any other. */
export async function openEventStream(
  response: Response,
  signal: AbortSignal,
  onActivity: () => void,
): Promise<AsyncIterable<string>> {
  const { ok, status, headers, body } = response;
  if (ok && body && headers.get('content-type')?.includes('text/event-stream')) {
    return readEvents(body, signal, onActivity);
  }
  const text = await untilAborted(readStart(response), signal);
  if (!ok) throw failureOfResponse(status, text, headers);
  const words = readErrorMessage(text).slice(0, 300);
  throw new ModelFailure(
    'server-error',
    `The server did not answer with a stream of events${words && `: ${words}`}`,
  );
}

export function cutStreamFailure(): ModelFailure {
  const source = { code: 'ECONNRESET' };
  return new ModelFailure('network', 'The connection ended before the answer did', { source });
}

async function* readEvents(
  body: ReadableStream<Uint8Array>,
  signal: AbortSignal,
  onActivity: () => void,
): AsyncGenerator<string, void> {
  const received: string[] = [];
  const parser = createParser({
    onEvent: (event) => received.push(event.data),
    onError: (error) => {
      if (error.type === 'max-buffer-size-exceeded') throw error;
    },
    maxBufferSize: maxEventLength,
  });
  const decoder = new TextDecoder();
  const reader = body.getReader();
  for (;;) {
    const { done, value } = await untilAborted(reader.read(), signal);
    onActivity();
    // Some servers omit the blank line after their last event.
    parser.feed(done ? '\n\n' : decoder.decode(value, { stream: true }));
    yield* received.splice(0);
    if (done) return;
  }
}

async function readStart(response: Response): Promise<string> {
  let text = '';
  const decoder = new TextDecoder();
  for await (const chunk of response.body ?? []) {
    text += decoder.decode(chunk, { stream: true });
    if (text.length > maxErrorBodyLength) break;
  }
  return text;
}
