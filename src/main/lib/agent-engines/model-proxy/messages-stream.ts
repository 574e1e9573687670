import { Readable } from 'node:stream';
import { cutStreamFailure, openEventStream } from '#platform/agent-sdk/model/event-stream.ts';
import {
  failureOfStreamError,
  missingCallFailure,
  toModelFailure,
} from '#platform/agent-sdk/model/model-failure.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { completeOpeningBlock } from '#shared/model-api/messages.ts';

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
  /** After the first words, or when asking again cannot help. */
  let isFinal = false;
  let hasCalls = false;
  let isComplete = false;
  try {
    for await (const data of await openEventStream(response, signal, () => {})) {
      const event = parseJson(data);
      if (!isRecord(event)) continue;
      const { type, delta, error, content_block: block } = event;
      if (type === 'error' && isFinal) throw failureOfStreamError(error ?? event);
      isFinal ||= isRecord(delta) && delta.type === 'text_delta' && delta.text !== '';
      isComplete ||= type === 'message_stop';
      hasCalls ||= isRecord(block) && block.type === 'tool_use';
      const isForCall = isRecord(delta) && delta.stop_reason === 'tool_use';
      if (isForCall && !hasCalls) {
        isFinal = true;
        throw missingCallFailure();
      }
      const repaired = type === 'content_block_start' && {
        content_block: completeOpeningBlock(block),
      };
      yield encode(String(type), JSON.stringify({ ...event, ...repaired }));
    }
    if (isFinal && !isComplete) throw cutStreamFailure();
  } catch (error) {
    // An answer without words can be asked for again, which a broken connection tells the engine to do.
    if (!isFinal || signal.aborted) throw error;
    if (isComplete) return;
    yield encode('error', upstream.reportBrokenAnswer(toModelFailure(error).reason));
  }
}

function encode(type: string, json: string): Uint8Array {
  return Buffer.from(`event: ${type}\ndata: ${json}\n\n`);
}
