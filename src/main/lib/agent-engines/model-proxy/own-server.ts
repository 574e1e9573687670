import { failureOfResponse } from '#platform/agent-sdk/model/model-failure.ts';
import type { ServerDialect } from '#platform/agent-sdk/model/server-dialect.ts';
import { delay } from '#shared/async/abort.ts';
import { backoffDelay } from '#shared/async/backoff.ts';
import type { MessagesRequest } from '#shared/model-api/messages.ts';

/** The user's own server, as the repairs of one request see it. */
export interface OwnUpstream {
  post(body: Buffer<ArrayBuffer>): Promise<Response>;
  /** Records why an answer broke off, and returns the JSON text of the error that the engine gets. */
  reportBrokenAnswer(reason: string): string;
  signal: AbortSignal;
}

/** Stands between an engine and a server of one format, and knows what that server rejects. */
export interface OwnServer {
  exchange(body: Buffer<ArrayBuffer>, upstream: OwnUpstream): Promise<Response>;
}

interface Negotiation {
  dialect: ServerDialect;
  /** The request as far as the dialect may change it. */
  request: MessagesRequest;
  /** Writes the body in the server's format. */
  write: (request: MessagesRequest) => object;
  /** Set for engines that give up at a rate limit. */
  waitsAtRateLimit?: boolean;
}

const maxAttempts = 6;

/** Sends the request, and again without what the server rejects, as our own agent loop does. */
export async function sendToOwnServer(
  { dialect, request, write, waitsAtRateLimit }: Negotiation,
  upstream: OwnUpstream,
): Promise<Response> {
  let next = dialect.adaptRequest(request);
  for (let attempt = 1; ;) {
    const body = dialect.adaptBody(write(next) as Record<string, unknown>);
    const response = await upstream.post(Buffer.from(JSON.stringify(body)));
    if (response.ok) return response;
    const text = await response.clone().text();
    const failure = failureOfResponse(response.status, text, response.headers);
    const adapted = dialect.learn(next, failure);
    if (adapted) {
      next = adapted;
      continue;
    }
    const isLast = !waitsAtRateLimit || attempt === maxAttempts;
    if (failure.kind !== 'rate-limited' || isLast) return response;
    const delayMs = failure.retryAfter ?? backoffDelay(attempt - 1, { firstMs: 1000 });
    await delay(delayMs, upstream.signal);
    attempt += 1;
  }
}

/** Returns a request that stands for one in another format, of which the dialect changes only the output limit. */
export function withOutputLimit(maxTokens: unknown): MessagesRequest {
  return { model: '', messages: [], max_tokens: typeof maxTokens === 'number' ? maxTokens : 0 };
}

/** Returns a response that streams the events, each given as its data. */
export function toEventStream(events: AsyncGenerator<string, void>): Response {
  const body = new ReadableStream<Uint8Array>({
    async pull(controller) {
      const { done, value } = await events.next();
      if (done) controller.close();
      else controller.enqueue(Buffer.from(`data: ${value}\n\n`));
    },
  });
  return new Response(body, { headers: { 'content-type': 'text/event-stream' } });
}
