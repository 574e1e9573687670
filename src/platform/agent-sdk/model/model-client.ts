import { delay, linkedAbort, untilAborted } from '#shared/async/abort.ts';
import { backoffDelay } from '#shared/async/backoff.ts';
import { toWellFormedJson } from '#shared/json.ts';
import type { MessageStreamEvent, MessagesRequest } from '#shared/model-api/messages.ts';
import type { AgentTransport, ModelRetry, ModelSettings, RequestLimits } from '../options.ts';
import { type PostRequest, openEventStream } from './event-stream.ts';
import { loadFormat } from './formats/load-format.ts';
import { ModelFailure, toModelFailure } from './model-failure.ts';
import { type ModelServer, explainOwnServerFailure, resolveServer } from './model-server.ts';
import { ServerDialect } from './server-dialect.ts';

interface ModelClientOptions {
  /** The gateway. Own-key models do not need it. */
  transport?: AgentTransport;
  limits?: Partial<RequestLimits>;
  /** Returns the gateway's credentials. It is called for every attempt, because they expire. */
  headers: (turnId: string | undefined) => Promise<Record<string, string>>;
  onRequest?: (turnId: string | undefined) => void;
  onRetry?: (retry: ModelRetry) => void;
}

export interface StreamOptions {
  model: ModelSettings;
  signal: AbortSignal;
  turnId?: string;
}

interface Attempt extends StreamOptions {
  server: ModelServer;
  dialect: ServerDialect;
}

const defaultLimits: RequestLimits = {
  maxAttempts: 6,
  retryDelay: 500,
  maxRetryDelay: 60_000,
  silenceLimit: 120_000,
};

/** On a computer without a strong graphics card, a model needs minutes to read an agent's first prompt. */
const patienceNearby = 15;
/** Many reasoning models send nothing while they think. */
const patienceWithProvider = 3;
/** Servers send pings while a model reads or thinks, and some go on with them when it is stuck. */
const patienceWithPings = 30;

/** Sends requests to a model in its server's format and streams the answers as Messages events. */
export class ModelClient {
  readonly #options: ModelClientOptions;
  readonly #limits: RequestLimits;
  readonly #dialects = new Map<string, ServerDialect>();

  constructor(options: ModelClientOptions) {
    this.#options = options;
    this.#limits = { ...defaultLimits, ...options.limits };
  }

  /**
   * Retries transient failures until the first text or tool call has been yielded, so the user never sees a sentence
   * twice. A retry after thinking starts over with a new `message_start`. Throws a `ModelFailure` otherwise.
   */
  async *stream(
    original: MessagesRequest,
    options: StreamOptions,
  ): AsyncGenerator<MessageStreamEvent, void> {
    const { signal } = options;
    const server = resolveServer(options.model, this.#options.transport);
    const dialect = this.#dialectOf(server);
    let request = dialect.adaptRequest({ ...original, model: server.model });
    for (let attemptNumber = 1; ;) {
      let hasOutput = false;
      try {
        const events = this.#attempt(request, { ...options, server, dialect });
        for await (const event of withDelayedStart(events)) {
          hasOutput ||= startsOutput(event);
          yield event;
        }
        return;
      } catch (error) {
        signal.throwIfAborted();
        const failure = explainOwnServerFailure(toModelFailure(error), server);
        if (hasOutput) throw failure;
        const adapted = dialect.learn(request, failure);
        if (adapted) request = adapted;
        else await this.waitForRetry(failure, attemptNumber++, options);
      }
    }
  }

  /** Waits before the next attempt. Throws the failure if there will be none. */
  async waitForRetry(
    failure: ModelFailure,
    attempt: number,
    { model, signal }: Pick<StreamOptions, 'model' | 'signal'>,
  ): Promise<void> {
    const server = resolveServer(model, this.#options.transport);
    const { retryDelay, maxRetryDelay } = this.#limits;
    const backoff = { firstMs: retryDelay, maxMs: maxRetryDelay, spread: [0.75, 1] } as const;
    const wait = failure.retryAfter ?? backoffDelay(attempt - 1, backoff);
    // Each time-out has already cost the user minutes. A server nearby would begin to read all over again.
    const maxTimeouts = server.isNearby ? 1 : 2;
    const maxAttempts = Math.min(
      this.#limits.maxAttempts,
      failure.kind === 'timeout' ? maxTimeouts : Infinity,
    );
    if (!failure.isTransient || wait > maxRetryDelay || attempt >= maxAttempts) throw failure;
    this.#options.onRetry?.({ nextAttempt: attempt + 1, maxAttempts, retryDelayMs: wait, failure });
    await delay(wait, signal);
  }

  async *#attempt(request: MessagesRequest, attempt: Attempt): AsyncGenerator<MessageStreamEvent> {
    const { server, dialect, model, turnId } = attempt;
    const streamAnswer = await loadFormat(server.format);
    this.#options.onRequest?.(turnId);
    // This runs before the watchdog starts, because the user may have to sign in first.
    const gatewayHeaders =
      server.apiKey === undefined
        ? await untilAborted(this.#options.headers(turnId), attempt.signal)
        : {};
    const { signal, abort } = linkedAbort(attempt.signal);
    const { silenceLimit } = this.#limits;
    let limit = silenceLimit * patienceWith(server);
    const expire = (): void =>
      abort(new ModelFailure('timeout', `The model was silent for ${limit} ms`));
    let watchdog = setTimeout(expire, limit);
    const pingLimit = silenceLimit * patienceWithPings;
    const progress = setTimeout(() => {
      abort(new ModelFailure('timeout', `The server sent only pings for ${pingLimit} ms`));
    }, pingLimit);
    const post: PostRequest = async (body) => {
      const json = toWellFormedJson(dialect.adaptBody(body as Record<string, unknown>));
      const response = await untilAborted(send(json, gatewayHeaders, attempt, signal), signal);
      return openEventStream(response, signal, () => watchdog.refresh());
    };
    try {
      for await (const event of streamAnswer(request, post, model)) {
        if (event.type !== 'ping') progress.refresh();
        if (event.type === 'content_block_start' && limit > silenceLimit) {
          clearTimeout(watchdog);
          limit = silenceLimit;
          watchdog = setTimeout(expire, limit);
        }
        yield event;
      }
    } finally {
      clearTimeout(watchdog);
      clearTimeout(progress);
      // Aborting closes the connection when the reader leaves early.
      abort();
    }
  }

  #dialectOf(server: ModelServer): ServerDialect {
    const key = `${server.url} ${server.model}`;
    const dialect = this.#dialects.get(key) ?? new ServerDialect(server);
    this.#dialects.set(key, dialect);
    return dialect;
  }
}

/** Returns by how much the silence before an answer may exceed the usual limit. */
function patienceWith({ apiKey, isNearby }: ModelServer): number {
  if (apiKey === undefined) return 1;
  return isNearby ? patienceNearby : patienceWithProvider;
}

async function send(
  body: string,
  gatewayHeaders: Record<string, string>,
  { server, dialect }: Attempt,
  signal: AbortSignal,
): Promise<Response> {
  const { fetch, url, format, apiKey = '' } = server;
  const post = (): Promise<Response> =>
    fetch(url, {
      method: 'POST',
      headers: {
        'content-type': 'application/json',
        accept: 'text/event-stream',
        ...(format === 'anthropic' && { 'anthropic-version': '2023-06-01' }),
        ...gatewayHeaders,
        ...dialect.keyHeaders(apiKey),
      },
      body,
      signal,
      // A redirect would carry the user's key in "x-api-key" to another host.
      ...(apiKey !== '' && { redirect: 'manual' }),
    });
  const first = await post();
  if (first.status !== 401 || apiKey === '' || !dialect.switchKeyHeader()) return first;
  const second = await post();
  const isRejectedAgain = second.status === 401 || second.status === 403;
  if (isRejectedAgain) dialect.switchKeyHeader();
  await (isRejectedAgain ? second : first).body?.cancel();
  return isRejectedAgain ? first : second;
}

/** Holds back `message_start` until content follows, so an attempt that fails early leaves no trace. */
async function* withDelayedStart(
  events: AsyncIterable<MessageStreamEvent>,
): AsyncGenerator<MessageStreamEvent> {
  let held: MessageStreamEvent[] | undefined = [];
  for await (const event of events) {
    if (held && (event.type === 'message_start' || event.type === 'ping')) {
      held.push(event);
      continue;
    }
    if (held) yield* held;
    held = undefined;
    yield event;
  }
}

function startsOutput(event: MessageStreamEvent): boolean {
  return event.type === 'content_block_start' && !event.content_block.type.includes('thinking');
}
