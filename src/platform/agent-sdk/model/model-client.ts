import { createParser } from 'eventsource-parser';
import { delay, linkedAbort, untilAborted } from '#shared/async/abort.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import {
  type MessageStreamEvent,
  type MessagesRequest,
  messageStreamEventSchema,
} from '#shared/model-api/messages.ts';
import type { AgentTransport, ModelRetry, RequestLimits } from '../options.ts';
import { ModelFailure, failureOfResponse, failureOfStreamError } from './model-failure.ts';

export interface ModelClientOptions {
  transport: AgentTransport;
  limits: RequestLimits;
  /** The headers that identify the caller, made anew for every attempt: credentials expire. */
  headers: (turnId: string | undefined) => Promise<Record<string, string>>;
  onRetry?: (retry: ModelRetry) => void;
}

const errorBodyLimit = 64 * 1024;
const eventLimit = 32 * 1024 * 1024;

/** Asks the model and streams its answer. */
export class ModelClient {
  readonly #options: ModelClientOptions;

  constructor(options: ModelClientOptions) {
    this.#options = options;
  }

  /**
   * A request that fails in a passing way is repeated, but only while nothing of the answer has been
   * handed out: nobody sees a sentence twice. Every other failure is thrown as a `ModelFailure`.
   */
  async *stream(
    request: MessagesRequest,
    signal: AbortSignal,
    turnId?: string,
  ): AsyncGenerator<MessageStreamEvent, void> {
    const { limits, onRetry } = this.#options;
    for (let attempt = 1; ; attempt++) {
      let hasContent = false;
      try {
        const opening: MessageStreamEvent[] = [];
        for await (const event of this.#attempt(request, signal, turnId)) {
          if (!hasContent && (event.type === 'message_start' || event.type === 'ping')) {
            opening.push(event);
            continue;
          }
          hasContent = true;
          yield* opening.splice(0);
          yield event;
        }
        return;
      } catch (error) {
        signal.throwIfAborted();
        const failure = asModelFailure(error);
        const wait = failure.retryAfter ?? this.#backOff(attempt);
        // Somebody has waited long enough for a silent server.
        const maxAttempts = Math.min(limits.maxAttempts, failure.kind === 'timeout' ? 2 : Infinity);
        const mayPass = failure.isTransient && wait <= limits.maxRetryDelay;
        if (hasContent || !mayPass || attempt >= maxAttempts) throw failure;
        onRetry?.({ nextAttempt: attempt + 1, maxAttempts, retryDelayMs: wait, failure });
        await delay(wait, signal);
      }
    }
  }

  async *#attempt(
    request: MessagesRequest,
    outer: AbortSignal,
    turnId: string | undefined,
  ): AsyncGenerator<MessageStreamEvent, void> {
    const { headers, limits } = this.#options;
    // Not the server's silence: the user may have to sign in first.
    const identification = await untilAborted(headers(turnId), outer);
    const { signal, abort } = linkedAbort(outer);
    const { silenceLimit } = limits;
    const expire = (): void =>
      abort(new ModelFailure('timeout', `The model was silent for ${silenceLimit} ms`));
    const watchdog = setTimeout(expire, silenceLimit);
    try {
      const response = await untilAborted(this.#send(request, signal, identification), signal);
      if (!response.ok) {
        const body = await untilAborted(readStart(response), signal);
        throw failureOfResponse(response.status, body, response.headers);
      }
      yield* readAnswer(response, signal, () => watchdog.refresh());
    } finally {
      clearTimeout(watchdog);
      // Closes the connection when the reader leaves early.
      abort();
    }
  }

  async #send(
    request: MessagesRequest,
    signal: AbortSignal,
    identification: Record<string, string>,
  ): Promise<Response> {
    const { transport } = this.#options;
    return transport.fetch(`${transport.baseUrl}/v1/messages`, {
      method: 'POST',
      headers: {
        'content-type': 'application/json',
        accept: 'text/event-stream',
        'anthropic-version': '2023-06-01',
        ...identification,
      },
      body: JSON.stringify({ ...request, stream: true }),
      signal,
    });
  }

  #backOff(attempt: number): number {
    const { retryDelay, maxRetryDelay } = this.#options.limits;
    // Spread, so that many clients do not come back in the same moment.
    return Math.min(retryDelay * 2 ** (attempt - 1), maxRetryDelay) * (0.75 + Math.random() / 4);
  }
}

async function* readAnswer(
  response: Response,
  signal: AbortSignal,
  onActivity: () => void,
): AsyncGenerator<MessageStreamEvent, void> {
  if (!response.body || !response.headers.get('content-type')?.includes('text/event-stream')) {
    throw new ModelFailure('server-error', 'The server did not answer with a stream of events');
  }
  const received: string[] = [];
  const parser = createParser({
    onEvent: (event) => received.push(event.data),
    onError: (error) => {
      if (error.type === 'max-buffer-size-exceeded') throw error;
    },
    maxBufferSize: eventLimit,
  });
  const decoder = new TextDecoder();
  const reader = response.body.getReader();
  for (;;) {
    const { done, value } = await untilAborted(reader.read(), signal);
    if (done) throw new ModelFailure('network', 'The connection ended before the answer did');
    onActivity();
    parser.feed(decoder.decode(value, { stream: true }));
    for (const data of received.splice(0)) {
      // What a newer server adds is none of our business.
      const event = messageStreamEventSchema.safeParse(parseJson(data)).data;
      if (!event) continue;
      if (event.type === 'error') throw failureOfStreamError(event.error);
      yield event;
      if (event.type === 'message_stop') return;
    }
  }
}

async function readStart(response: Response): Promise<string> {
  let text = '';
  const decoder = new TextDecoder();
  for await (const chunk of response.body ?? []) {
    text += decoder.decode(chunk, { stream: true });
    if (text.length > errorBodyLimit) break;
  }
  return text;
}

function asModelFailure(error: unknown): ModelFailure {
  if (error instanceof ModelFailure) return error;
  const cause = error instanceof Error ? error.cause : undefined;
  // Node's fetch says only "fetch failed" and keeps the reason to itself.
  const reason = cause === undefined ? errorMessage(error) : errorMessage(cause);
  const code = errorCode(cause) ?? errorCode(error);
  return new ModelFailure('network', reason, { cause: error, source: code ? { code } : {} });
}
