import { openEventStream } from '#platform/agent-sdk/model/event-stream.ts';
import { normalizeResponseEvents } from '#platform/agent-sdk/model/formats/response-events.ts';
import { toModelFailure } from '#platform/agent-sdk/model/model-failure.ts';
import { ServerDialect } from '#platform/agent-sdk/model/server-dialect.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { type OwnUpstream, sendToOwnServer, toEventStream, withOutputLimit } from './own-server.ts';

/** Stands between an engine and the user's own Responses server, and applies the repairs of our own agent loop. */
export class OwnResponsesServer {
  readonly #dialect = new ServerDialect({ format: 'openai_responses', apiKey: '' });

  /** Waits at a rate limit, which would end a Codex turn. Requests that do not stream pass unchanged. */
  async exchange(body: Buffer<ArrayBuffer>, upstream: OwnUpstream): Promise<Response> {
    const request = parseJson(body.toString());
    if (!isRecord(request) || request.stream !== true) return upstream.post(body);
    const { max_output_tokens: limit } = request;
    const response = await sendToOwnServer(
      {
        dialect: this.#dialect,
        request: withOutputLimit(limit),
        write: ({ max_tokens }) => ({
          ...request,
          ...(Boolean(limit) && { max_output_tokens: max_tokens }),
        }),
        waitsAtRateLimit: true,
      },
      upstream,
    );
    return response.ok ? toEventStream(repairAnswer(response, upstream)) : response;
  }
}

async function* repairAnswer(
  response: Response,
  upstream: OwnUpstream,
): AsyncGenerator<string, void> {
  const { signal } = upstream;
  try {
    const events = await openEventStream(response, signal, () => {});
    for await (const event of normalizeResponseEvents(events)) {
      yield JSON.stringify(isCutAnswer(event) ? { ...event, type: 'response.completed' } : event);
    }
  } catch (error) {
    if (signal.aborted) return;
    const { reason: message } = toModelFailure(error);
    upstream.reportBrokenAnswer(message);
    const failed = { id: '', error: { code: 'server_error', message: 'The answer broke off' } };
    yield JSON.stringify({ type: 'response.failed', sequence_number: 0, response: failed });
  }
}

/** Codex takes an answer that reached the output limit for a failure. The host lets the model go on instead. */
function isCutAnswer({ type, response }: Record<string, unknown>): boolean {
  if (type !== 'response.incomplete' || !isRecord(response)) return false;
  const { incomplete_details: details } = response;
  return isRecord(details) && details.reason === 'max_output_tokens';
}
